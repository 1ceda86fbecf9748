import type { Ref } from "react";
import { useI18n } from "../i18n/use-i18n";
import { IconButton } from "./button";

interface CloseButtonProps {
  readonly onClick: () => void;
  readonly className?: string;
  readonly ref?: Ref<HTMLButtonElement>;
}

/** The cross in the corner of what a person can close. */
export function CloseButton(props: CloseButtonProps) {
  const { text } = useI18n();
  return (
    <IconButton {...props} icon="x" label={text("common.close")} track="common.close" availableReadOnly />
  );
}

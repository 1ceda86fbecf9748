import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "./button";
import { useCopy } from "./clipboard";

interface CopyButtonProps {
  readonly label: MessageKey;
  /** What goes to the clipboard. */
  readonly content: string;
  readonly size?: "sm" | "md";
}

/** Copies a text that is on screen, and says for a moment that it did. */
export function CopyButton({ label, content, size }: CopyButtonProps) {
  const { text } = useI18n();
  const { isCopied, copy } = useCopy();
  return (
    <Button
      variant="secondary"
      size={size}
      track={label}
      availableReadOnly
      onClick={() => void copy(content)}
    >
      {/* Both in one place, so that the buttons beside it stay where they are. */}
      <span aria-live="polite" className="grid *:col-start-1 *:row-start-1">
        <span className={isCopied ? "invisible" : ""}>{text(label)}</span>
        <span className={isCopied ? "" : "invisible"}>{text("chat.code.copied")}</span>
      </span>
    </Button>
  );
}

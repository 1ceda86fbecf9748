/*
 * Draws the button that names the AI app and model, and the dropdown that it opens. The caller
 * supplies the menu's contents as a function and gets a way to close the menu from inside. Whether
 * the menu is open is state of this component, changed by clicks, by the menu itself, by a rising
 * `openRequest` and by `busy`.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { BaseButton } from "../ui/button";
import { Icon } from "../ui/icon";
import { DropdownMenu, TriggerChevron, triggerClass } from "../ui/menu";
import { EngineIcon } from "./list/icon";
import { MODEL_SEPARATOR } from "./models/label";

interface EngineChipProps {
  /** From `engineModelLabel`, or what is under way. */
  readonly text: string;
  readonly dialogLabel: string;
  /** "" while Mivo chooses the AI app. */
  readonly engine: string;
  /** The choices did not load. */
  readonly warning?: boolean;
  /** The choice is being changed. */
  readonly busy?: boolean;
  /** Each higher number opens the menu. */
  readonly openRequest?: number | undefined;
  /** Stands in a form, with room below it. */
  readonly field?: boolean | undefined;
  /**
   * Called on each render with a function that closes the menu, so that a row can close it after a
   * choice.
   */
  readonly children: (close: () => void) => ReactNode;
}

const FIELD_CLASSES =
  "inline-flex h-control min-w-0 items-center rounded-md border border-control bg-surface px-space-12 text-small text-primary hover:border-strong pointer-coarse:h-control-lg";

/** Says which AI app and model answer, and opens their menu. */
export function EngineChip(props: EngineChipProps) {
  const {
    text,
    dialogLabel,
    engine,
    warning = false,
    busy = false,
    openRequest = 0,
    field = false,
    children,
  } = props;
  const { text: translate } = useI18n();
  const [isOpen, setOpen] = useState(false);
  // The last request seen. It starts at the number given on mounting, so a chip mounted with 3
  // stays closed until 4 arrives.
  const answered = useRef(openRequest);
  useEffect(() => {
    // Being busy closes the menu and wins over a request that comes at the same time.
    if (busy) setOpen(false);
    else if (openRequest > answered.current) setOpen(true);
    // Also recorded while busy, so a missed request is not made up for later: if 2 becomes 3 while
    // busy, 3 > 3 is false once that ends.
    answered.current = openRequest;
  }, [busy, openRequest]);
  // The first piece is the app and keeps its full width; the rest is the model and may be cut
  // short. Text without a separator is shown whole as the first piece. A model name that contains
  // the separator is joined together again.
  const [app = text, ...model] = text.split(MODEL_SEPARATOR);
  const chip = (
    <BaseButton
      track="chat.engineChip.dialog"
      label={translate("newChat.engineChip.label", { choice: text })}
      title={text}
      haspopup="menu"
      expanded={isOpen}
      ariaDisabled={busy}
      onClick={() => !busy && setOpen(!isOpen)}
      className={`max-w-full gap-space-6 ${field ? FIELD_CLASSES : triggerClass("quiet")}`}
    >
      <ChipMark engine={engine} warning={warning} busy={busy} />
      <span className="shrink-0">{app}</span>
      {model.length > 0 && (
        <>
          <span>·</span>
          <span data-engine-model className="truncate">
            {model.join(MODEL_SEPARATOR)}
          </span>
        </>
      )}
      <TriggerChevron iconOnly />
    </BaseButton>
  );
  // The status element stays mounted and only its text changes, since screen readers announce
  // changes within a live region that is already there.
  return (
    <>
      <span role="status" className="sr-only">
        {busy && text}
      </span>
      <DropdownMenu
        variant={field ? "pill" : "quiet"}
        above={!field}
        track="chat.engineChip.dialog"
        label={dialogLabel}
        open={isOpen}
        onOpenChange={setOpen}
        trigger={chip}
      >
        {children(() => setOpen(false))}
      </DropdownMenu>
    </>
  );
}

/**
 * Busy comes before the warning, and the warning before the app's icon.
 */
function ChipMark({ engine, warning, busy }: Required<Pick<EngineChipProps, "engine" | "warning" | "busy">>) {
  if (busy) return <Icon name="loader" size={14} className="animate-spin" />;
  if (warning) return <Icon name="triangle-alert" size={14} />;
  return engine === "" ? null : (
    <span aria-hidden="true">
      <EngineIcon engine={engine} size={14} />
    </span>
  );
}

import { useEffect, useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "./button";
import { clipboardWriter, copyToClipboard } from "./clipboard";

const COPIED_SHOWN_MS = 2000;

interface CopyButtonProps {
  readonly label: MessageKey;
  /** What goes to the clipboard. */
  readonly content: string;
  readonly size?: "sm" | "md";
}

/** Copies a text that is on screen, and says for a moment that it did. */
export function CopyButton({ label, content, size }: CopyButtonProps) {
  const { text } = useI18n();
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), COPIED_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <Button
      variant="secondary"
      size={size}
      track={label}
      availableReadOnly
      onClick={async () => setIsCopied(await copyToClipboard(content, clipboardWriter()))}
    >
      {/* Both in one place, so that the buttons beside it stay where they are. */}
      <span aria-live="polite" className="grid *:col-start-1 *:row-start-1">
        <span className={isCopied ? "invisible" : ""}>{text(label)}</span>
        <span className={isCopied ? "" : "invisible"}>{text("chat.code.copied")}</span>
      </span>
    </Button>
  );
}

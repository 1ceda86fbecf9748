import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useRef, useState } from "react";

const COPIED_SHOWN_MS = 2000;

type ClipboardWriter = (text: string) => Promise<void>;

/** null where the page may not reach the clipboard. */
export function clipboardWriter(): ClipboardWriter | null {
  const { clipboard } = navigator;
  return clipboard?.writeText ? (text) => clipboard.writeText(text) : null;
}

/** Whether the text is in the clipboard now. A report of a failure could hold what is `sensitive`. */
export async function copyToClipboard(
  text: string,
  writer: ClipboardWriter | null,
  { sensitive = false }: { readonly sensitive?: boolean } = {},
): Promise<boolean> {
  if (!writer) return false;
  try {
    await writer(text);
    return true;
  } catch (error) {
    const refused = error instanceof DOMException && error.name === "NotAllowedError";
    if (!sensitive && !refused) reportHandledError(error, { site: "shell.clipboard" });
    return false;
  }
}

/** The text in the clipboard; null where it cannot be read. */
export async function readClipboardText(): Promise<string | null> {
  try {
    return await navigator.clipboard.readText();
  } catch {
    // What went wrong may quote the text, which is a secret where it is asked for.
    reportHandledError(new Error("Connector clipboard read failed"), { site: "connectors.clipboard" });
    return null;
  }
}

/** Copies what a person asks for; `isCopied` stays true for a moment after it worked. */
export function useCopy() {
  const [isCopied, setIsCopied] = useState(false);
  const timer = useRef<number | undefined>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async (text: string): Promise<boolean> => {
    const worked = await copyToClipboard(text, clipboardWriter());
    clearTimeout(timer.current);
    setIsCopied(worked);
    if (worked) timer.current = window.setTimeout(() => setIsCopied(false), COPIED_SHOWN_MS);
    return worked;
  };
  return { isCopied, copy };
}

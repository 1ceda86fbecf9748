import { reportHandledError } from "@mivo/shared/report/handled";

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

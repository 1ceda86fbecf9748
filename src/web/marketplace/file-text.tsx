import { withHiddenShown } from "@mivo/shared/values/hidden-characters";
import { useMemo } from "react";
import { useI18n } from "../i18n/use-i18n";

/** A file as it is, with what would be invisible in it. */
export function SourceText({ text }: { readonly text: string }) {
  const shown = useMemo(() => withHiddenShown(text.replaceAll("\r\n", "\n")), [text]);
  return (
    <pre className="max-h-[50dvh] w-full overflow-auto overscroll-contain whitespace-pre-wrap rounded-md border border-subtle bg-canvas px-space-12 py-space-10 font-mono text-mono [overflow-wrap:anywhere]">
      {shown}
    </pre>
  );
}

/** How large a file is, in the person's way to write numbers. */
export function useFileBytes(): (bytes: number) => string {
  const { text, formatNumber } = useI18n();
  return (bytes) => text("marketplace.fileBytes", { bytes: formatNumber(bytes) });
}

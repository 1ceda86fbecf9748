import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import { reportHandledError } from "@mivo/shared/report/handled";
import { type ReactNode, useState } from "react";
import { askBridge, bridgeOf, featureOff } from "../../device/bridge";
import { isDesktopPlatform, isWindowsPlatform } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import { Button, IconButton } from "../../ui/button";
import { clipboardWriter, copyToClipboard, useCopy } from "../../ui/clipboard";
import { type MarkupElement, nodeText } from "./markup";
import { terminalCommand } from "./terminal-rule";

/** A code block of a markdown text; what is copied is its text without the marks of a search. */
export function MarkdownPre({
  node,
  children,
}: {
  readonly node: MarkupElement;
  readonly children: ReactNode;
}) {
  const [code, ...others] = node.children;
  if (code?.type !== "element" || others.length > 0)
    return <pre className="font-mono text-mono">{children}</pre>;
  const language = code.properties.className?.replace(/^language-/, "").toLowerCase() ?? "";
  return (
    <CodeBlock text={nodeText(code)} language={language}>
      {children}
    </CodeBlock>
  );
}

type CodeStatus = "copyFailed" | "paste" | "terminalFailed";

interface CodeBlockProps {
  readonly text: string;
  /** In lower case; "" where it is not known. */
  readonly language: string;
  readonly children: ReactNode;
}

export function CodeBlock({ text: code, language, children }: CodeBlockProps) {
  const { text } = useI18n();
  const [status, setStatus] = useState<CodeStatus | null>(null);
  const [isOpening, setOpening] = useState(false);
  const { isCopied, copy } = useCopy();
  const command = isDesktopPlatform() && !featureOff("openLocally") ? terminalCommand(language, code) : null;

  const openTerminal = async (wanted: string) => {
    setOpening(true);
    setStatus(null);
    setStatus(await openInTerminal(wanted));
    setOpening(false);
  };

  return (
    <div data-block className="rounded-lg border border-subtle bg-surface">
      <div className="flex items-start">
        <pre className="min-w-0 flex-1 overflow-x-auto rounded-lg py-space-12 pl-space-16 font-mono text-mono">
          {children}
        </pre>
        <IconButton
          icon={isCopied ? "check" : "copy"}
          label={text(isCopied ? "chat.code.copied" : "chat.code.copy")}
          track="chat.code.copy"
          availableReadOnly
          className="m-space-6"
          onClick={async () => setStatus((await copy(code)) ? null : "copyFailed")}
        />
      </div>
      {command !== null && (
        <div className="px-space-16 pb-space-12">
          <Button
            variant="secondary"
            size="sm"
            track="chat.code.openTerminal"
            busy={isOpening}
            onClick={() => void openTerminal(command)}
          >
            {text("chat.code.openTerminal")}
          </Button>
        </div>
      )}
      <p role="status" className="px-space-16 text-caption text-secondary not-empty:pb-space-12">
        {status && text(`chat.code.${status}`)}
      </p>
    </div>
  );
}

/** Gives what the person has to be told; null when the command stands in the terminal. */
async function openInTerminal(command: string): Promise<CodeStatus | null> {
  const copyCommand = () => copyToClipboard(command, clipboardWriter());
  try {
    // On Windows the terminal takes the focus, without which the page may not write to the clipboard.
    const copiedBefore = isWindowsPlatform() && (await copyCommand());
    if (isWindowsPlatform() && !copiedBefore) return "copyFailed";
    const { status } = await askBridge(bridgeOf(), folderRequests.openCodeTerminal, { command });
    if (status === "prefilled") return null;
    if (status !== "paste") return "terminalFailed";
    return copiedBefore || (await copyCommand()) ? "paste" : "copyFailed";
  } catch (error) {
    reportHandledError(error, { site: "markdown.codeTerminal" });
    return "terminalFailed";
  }
}

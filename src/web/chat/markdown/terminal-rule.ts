import { isSafeCommandText } from "@mivo/shared/bridge/code-terminal";

/** Languages of code blocks whose text is a command. */
export const SHELL_LANGUAGES: ReadonlySet<string> = new Set([
  "bash",
  "sh",
  "zsh",
  "shell",
  "powershell",
  "pwsh",
  "cmd",
]);

/** The command of a code block that can be offered to a terminal: one line in which everything can be seen. */
export function terminalCommand(language: string, code: string): string | null {
  const command = code.replace(/\n$/, "");
  return SHELL_LANGUAGES.has(language) && command !== "" && isSafeCommandText(command) ? command : null;
}

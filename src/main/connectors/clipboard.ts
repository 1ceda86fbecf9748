import { currentLocale } from "../app/locale";
import { mainMessage } from "../app/messages";
import type { DesktopHost } from "../host";

/** Reads the clipboard's text; null where this computer has no program for that, which the person is told. */
export const clipboardReader =
  ({ clipboard, dialogs, windows }: Pick<DesktopHost, "clipboard" | "dialogs" | "windows">) =>
  (): string | null => {
    const text = clipboard.readText();
    const say = (key: Parameters<typeof mainMessage>[0]) => mainMessage(key, {}, currentLocale());
    if (text === null)
      void dialogs.showMessage(windows.all()[0] ?? null, {
        type: "warning",
        message: say("clipboard.missing.title"),
        detail: say("clipboard.missing.body"),
        buttons: [say("common.continue")],
      });
    return text;
  };

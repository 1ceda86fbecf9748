import type { FrameNotice } from "../window/bridge-messages";
import { refuseDrops } from "./drops";
import { followFocus } from "./focus";
import { isForeign } from "./keys";
import { followWheel } from "./wheel";

/** The binding that Chromium gives to this world alone. */
declare function mivoFrame(text: string): void;

const tell = (...notice: FrameNotice) => mivoFrame(JSON.stringify(notice));

function followFrameKeys(event: KeyboardEvent): void {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey, isTrusted } = event;
  // A key that loads the page again would close the application's window from there.
  if (isForeign(event)) event.preventDefault();
  if (isTrusted && (ctrlKey || metaKey)) tell("press", { key, code, ctrlKey, metaKey, altKey, shiftKey });
}

// Runs in frames with somebody else's page.
if (window.top !== window) {
  addEventListener("keydown", followFrameKeys, true);
  followWheel((direction) => tell("zoom", direction));
  followFocus(() => tell("focus-moved"));
  refuseDrops();
}

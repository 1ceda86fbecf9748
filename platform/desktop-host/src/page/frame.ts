import { refuseDrops } from "./drops";
import { isForeign } from "./keys";

// Runs in frames with somebody else's page.
if (window.top !== window) {
  // A key that loads the page again would close the application's window from there.
  addEventListener("keydown", (event) => isForeign(event) && event.preventDefault(), true);
  refuseDrops();
}

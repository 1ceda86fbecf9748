import { isForeign } from "./keys";

// Runs in frames with somebody else's page. A key that loads the page again would close the application's window from there.
if (window.top !== window)
  addEventListener("keydown", (event) => isForeign(event) && event.preventDefault(), true);

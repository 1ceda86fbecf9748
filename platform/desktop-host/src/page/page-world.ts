import { createCrossing, HANDSHAKE } from "./crossing";

// Runs in the page's own world, before any code of the page.
if (window.top === window) {
  document.addEventListener(
    HANDSHAKE,
    (event) => {
      const line = (event as MouseEvent).relatedTarget as Element;
      createCrossing(line, "page", "bridge", (name, api) => {
        Object.defineProperty(window, name, { value: Object.freeze(api), enumerable: true });
      });
    },
    { once: true },
  );
}

import { expect, it } from "vitest";
import { isSendKey } from "./send-key";

const NOTHING = { shiftKey: false, ctrlKey: false, metaKey: false, keyCode: 13 };
const PLAIN = { isComposing: false, repeat: false };

it.each([
  ["Enter", {}, PLAIN, true, false],
  ["Shift+Enter", { shiftKey: true }, PLAIN, false, false],
  ["Ctrl+Enter", { ctrlKey: true }, PLAIN, true, true],
  ["Cmd+Enter", { metaKey: true }, PLAIN, true, true],
  ["Enter that ends a composition", {}, { isComposing: true, repeat: false }, false, false],
  ["Enter that an input method took", { keyCode: 229 }, PLAIN, false, false],
  ["Enter held down", { ctrlKey: true }, { isComposing: false, repeat: true }, false, false],
  ["another key", { key: "a", ctrlKey: true }, PLAIN, false, false],
])("%s sends or not, by what Enter alone is for", (_, keys, nativeEvent, inSendMode, inNewlineMode) => {
  const press = { key: "Enter", ...NOTHING, ...keys, nativeEvent };
  expect(isSendKey(press, "send")).toBe(inSendMode);
  expect(isSendKey(press, "newline")).toBe(inNewlineMode);
});

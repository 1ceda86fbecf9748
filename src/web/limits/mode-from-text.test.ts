/*
 * Checks which wordings in three languages make a limit ask first; "task first" stays enforced
 * because the pattern needs a word boundary before "ask".
 */
import { expect, it } from "vitest";
import { limitModeFromText } from "./mode-from-text";

it.each([
  ["Let me know before you delete anything", "ask_first"],
  ["Heads-up before sending", "ask_first"],
  ["Não apague sem me avisar", "ask_first"],
  ["Peça minha permissão antes", "ask_first"],
  ["Me notifique antes de enviar", "ask_first"],
  ["Spør meg før du sletter", "ask_first"],
  ["Ikke send noe uten å si fra", "ask_first"],
  ["Never delete files", "enforced"],
  ["task first", "enforced"],
])("takes %j for %s", (text, mode) => {
  expect(limitModeFromText(text)).toBe(mode);
});

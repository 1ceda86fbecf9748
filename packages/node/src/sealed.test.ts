/*
 * Seals and opens texts under a fixed key, expecting an error whenever key, label or bytes differ.
 * Two stored samples pin the byte layout, so data sealed before a change must still open after it.
 */
import { expect, it } from "vitest";
import { seal, unseal } from "./sealed";

const KEY = Buffer.alloc(32, 7);
const LABEL = Buffer.from("v1\0", "latin1");

it("opens what it sealed, with the same key and label alone", () => {
  const sealed = seal(KEY, "Grüße", LABEL);
  expect(unseal(KEY, sealed, LABEL)).toBe("Grüße");
  // Each call draws a fresh random vector, so equal inputs give different bytes.
  expect(seal(KEY, "Grüße", LABEL)).not.toEqual(sealed);
  expect(() => unseal(Buffer.alloc(32, 8), sealed, LABEL)).toThrow();
  expect(() => unseal(KEY, sealed)).toThrow();
  expect(() => unseal(KEY, sealed.fill(0, -1), LABEL)).toThrow();
  // Twenty bytes hold the 12-byte vector and only 8 of the tag's 16.
  expect(() => unseal(KEY, sealed.subarray(0, 20), LABEL)).toThrow();
});

it.each([
  ["without a label", "681369d6fd9dfcb4f9adb2c9c1f58477", undefined],
  ["with one", "56c6a410e25d31f11b4abb4d0692b6cc", LABEL],
])("opens what earlier versions have stored %s", (_, tag, label) => {
  // Twelve vector bytes, 16 of tag, then 7 of ciphertext, the UTF-8 length of the text. The label
  // changes the tag alone, so both rows share the ciphertext.
  const stored = Buffer.from(`${"09".repeat(12)}${tag}60f747287d6fa4`, "hex");
  expect(unseal(KEY, stored, label)).toBe("Grüße");
});

import { expect, it } from "vitest";
import { readViewBody } from "./read-body";

const TABLE = "Navn;By\nBjørn;Tromsø\n";

it.each<[string, Uint8Array<ArrayBuffer>]>([
  ["UTF-8", Buffer.from(TABLE)],
  ["UTF-8 with its mark", Buffer.from(`\ufeff${TABLE}`)],
  ["the code page of Windows", Buffer.from(TABLE, "latin1")],
  ["UTF-16", Buffer.from(`\ufeff${TABLE}`, "utf16le")],
])("reads a table in %s", async (_, bytes) => {
  expect(await readViewBody(new Response(bytes))).toBe(TABLE);
});

it("keeps the other letters of a text in UTF-8 of which one is damaged", async () => {
  const bytes = Buffer.concat([Buffer.from("Bjørn "), Buffer.from([0xf8])]);
  expect(await readViewBody(new Response(bytes))).toBe("Bjørn \ufffd");
});

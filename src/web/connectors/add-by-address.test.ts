import { expect, it } from "vitest";
import { editedAddress } from "./add-by-address";

it("takes an address with a key in it letter by letter, though it is not shown", () => {
  const secret = "https://mail.example/mcp?token=ab";
  expect(editedAddress("https://mail.example/mc", "https://mail.example/mcp")).toBe(
    "https://mail.example/mcp",
  );
  expect(editedAddress(secret, "https://mail.example/…c")).toBe(`${secret}c`);
  expect(editedAddress(secret, "https://mail.example/")).toBe("");
});

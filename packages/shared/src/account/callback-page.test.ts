/*
 * Renders the callback page to a string and checks its language, its way back to the app and how
 * it prints an error code.
 */
import { expect, it } from "vitest";
import { renderSignInCallbackPage } from "./callback-page";

it("shows how the sign-in went, and leads back only from a real one", () => {
  const link = "mivo://return?to=signin";
  const done = renderSignInCallbackPage({ kind: "done" }, "nb-NO", link);
  expect(done).toContain(`<html lang="nb-NO">`);
  expect(done).toContain(`content="0; url=${link}"`);
  expect(renderSignInCallbackPage({ kind: "invalid" }, "en", link)).not.toContain("mivo://");
  expect(renderSignInCallbackPage({ kind: "done" }, "en", null)).not.toContain("Open Mivo");
  // The code has 103 characters and is cut to 64 before escaping: 3 for the tag, which leaves 61
  // of the x's.
  const failed = renderSignInCallbackPage({ kind: "failed", code: `<b>${"x".repeat(100)}` }, "en", link);
  expect(failed).toContain(`Error code: &#60;b&#62;${"x".repeat(61)}</p>`);
});

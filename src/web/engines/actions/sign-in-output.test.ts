/*
 * Checks how sign-in output is read: the page and help text for the person, the text that may be
 * logged, and the reason for an end. The functions under test depend on nothing but their
 * arguments, so the tests need no setup.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import { expect, it } from "vitest";
import { signInEndReason } from "./sign-in-ends";
import { engineSignInPrompt, withoutSignInSecrets } from "./sign-in-output";

it.each<[EngineId, output: string, url: string | undefined, help: string]>([
  ["copilot", "First copy your one-time code: AB12-CD34\n", undefined, "engines.signIn.copilotBody"],
  [
    "copilot",
    "Code AB12-CD34, open https://github.com/login/device to go on",
    "https://github.com/login/device",
    "engines.signIn.copilotBody",
  ],
  [
    "claude",
    "Visit https://claude.com/cai/oauth/authorize?code=true&state=s\n",
    "https://claude.com/cai/oauth/authorize?code=true&state=s",
    "engines.claude.loginHelp",
  ],
  ["claude", "Visit https://claude.example/oauth/authorize?state=s", undefined, "engines.claude.loginHelp"],
  ["antigravity", "", undefined, "engines.antigravity.starting"],
  ["antigravity", "Group nobody not found", undefined, "engines.antigravity.prerequisite"],
  ["antigravity", "error: no network", undefined, "engines.action.failed"],
  // More of the address may still come.
  ["antigravity", "https://accounts.google.com/o/oauth2?state=", undefined, "engines.antigravity.starting"],
  [
    "antigravity",
    "Open\nhttps://accounts.google.com/o/oauth2?state=s\r\n",
    "https://accounts.google.com/o/oauth2?state=s",
    "engines.antigravity.loginHelp",
  ],
])("reads what a person needs from %s: %j", (engine, output, url, help) => {
  const prompt = engineSignInPrompt(engine, output);
  expect(prompt).toMatchObject({ help });
  // Compared on its own, since the object match above would pass over an address that shouldn't be
  // there.
  expect(prompt.url).toBe(url);
});

it("keeps nothing in the log with which somebody else could sign in", () => {
  // The address loses everything from its "?" up to the next space, comma included. The device
  // code is masked next, then the word with "#" in it, and the last line break is trimmed.
  const output = "Open https://example.com/a?state=s#t, type AB12-CD34 or paste one#two\nerror: refused\n";
  expect(withoutSignInSecrets(output)).toBe(
    "Open https://example.com/a?… type XXXX-XXXX or paste …\nerror: refused",
  );
});

it("knows a sign-in that took too long", () => {
  expect(signInEndReason("The sign-in did not answer within 90.5 s", 1)).toBe("timeout");
  expect(signInEndReason("error: login was not accepted", 1)).toBe("exited");
  // A null code means the command gave none, which is kept apart from a failed exit.
  expect(signInEndReason("", null)).toBe("not_run");
});

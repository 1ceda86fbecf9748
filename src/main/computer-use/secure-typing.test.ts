/*
 * Checks that a secret is typed while a password field has the focus, and not otherwise. Each row
 * sets the platform, text, focus, recording state, connection and tool answer, and names the
 * result with the pieces that were typed. A fake tool records the calls and a fake reader plays
 * back the focus.
 */
import { expect, it, vi } from "vitest";
import type { FocusedElement } from "./focused-element";
import { typeSecretIntoFocus } from "./secure-typing";

const PASSWORD: FocusedElement = { role: "AXTextField", subrole: "AXSecureTextField" };
const NAME: FocusedElement = { role: "AXTextField", subrole: null };
/**
 * The answer that counts as typed; the last row changes its route alone and gets a failure
 * although the text was sent.
 */
const TYPED = { effect: "unverifiable", route: "global_input", delivery: { mode: "foreground" } };

interface Case {
  readonly platform?: NodeJS.Platform;
  readonly text?: string;
  /** What has the focus at each look. */
  readonly focus?: readonly (FocusedElement | null)[];
  readonly recording?: boolean;
  readonly connected?: boolean;
  readonly answer?: object;
}

// A text such as "a</b" goes out as "a<" and "/b" with a look at the focus before each, so when
// the second look finds the name field, "/b" is never sent.
it.each<[result: string, typed: readonly string[], given: Case]>([
  ["typed", ["geheim"], {}],
  ["typed", ["a<", "/b"], { text: "a</b", focus: [PASSWORD, PASSWORD] }],
  ["typed", ["geheim"], { platform: "win32", focus: [{ isPassword: true }] }],
  ["not_a_password_field", ["a<"], { text: "a</b", focus: [PASSWORD, NAME] }],
  ["not_a_password_field", [], { focus: [null] }],
  ["not_a_password_field", [], { platform: "win32", focus: [{ isPassword: false }] }],
  ["computer_use_unavailable", [], { platform: "linux" }],
  ["computer_use_unavailable", [], { text: "ge\theim" }],
  ["computer_use_unavailable", [], { recording: true }],
  ["computer_use_unavailable", [], { connected: false }],
  ["computer_use_unavailable", ["geheim"], { answer: { ...TYPED, route: "clipboard" } }],
])("types a password into its field alone: %s %j", async (result, typed, given) => {
  const { platform = "darwin", text = "geheim", focus = [PASSWORD], recording = false } = given;
  const { connected = true, answer = TYPED } = given;
  // A copy, since shift empties the list and the rows share their default.
  const looks = [...focus];
  const callTool = vi.fn(async ({ name }: { readonly name: string; readonly arguments: object }) => ({
    structuredContent: name === "get_recording_state" ? { enabled: recording } : answer,
  }));
  // Looks beyond the listed ones give null, which counts as no password field.
  const load = async () => () => looks.shift() ?? null;
  expect(await typeSecretIntoFocus(platform, callTool, "channel", text, () => connected, load)).toBe(result);
  const calls = callTool.mock.calls.map(([call]) => call);
  expect(calls.filter(({ name }) => name === "type_text").map((call) => call.arguments)).toEqual(
    typed.map((piece) => ({ scope: "desktop", text: piece })),
  );
  // These two cases must fail before any tool is called, even the one for the recording state.
  if (platform === "linux" || /\t/.test(text)) expect(calls).toEqual([]);
});

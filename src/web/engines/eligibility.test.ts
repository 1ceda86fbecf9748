/*
 * Checks which AI apps are offered for a new chat, which reason is given when none can start, and
 * which model rows the menu shows. Small builders make harnesses and facts with harmless defaults,
 * and each case overrides only what it is about. The functions under test are called directly,
 * with no store and no rendering.
 */
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import { type EngineFacts, engineIneligibility, engineVerdict, selectableEngines } from "./eligibility";
import { menuRows } from "./engine-menu";

type Reason = Harness["routing_reason"];
/**
 * `more` is spread last, so it can override the defaults. The cast is needed because only a few
 * fields of a harness are filled in.
 */
const engine = (id: string, routing_reason: Reason, more: Partial<Harness> = {}) =>
  ({ id, routing_reason, enabled: true, quota: null, ...more }) as Harness;

it("offers the AI apps that can take the chat, and always the chosen one", () => {
  // Each entry differs in one respect: codex has no quota left, cursor is signed out, copilot is
  // eligible but blocked, vibe is not added, and opencode is eligible but absent from the
  // selection below.
  const harnesses = [
    engine("claude", "eligible"),
    engine("codex", "rate_limited"),
    engine("cursor", "not_logged_in"),
    engine("copilot", "eligible", { copilot_mcp_blocked: true }),
    engine("vibe", "eligible", { added: false }),
    engine("opencode", "eligible"),
  ];
  const selection = ["claude", "codex", "cursor", "copilot", "vibe"];
  // The last argument decides whether an app without quota is still offered: true keeps codex,
  // false drops it.
  expect(selectableEngines(harnesses, selection, "", true)).toEqual(["claude", "codex"]);
  expect(selectableEngines(harnesses, selection, "", false)).toEqual(["claude"]);
  // A chosen app is offered though it cannot work, at its usual place in the order. One that is
  // not in the list at all, like "gone" below, comes first.
  expect(selectableEngines(harnesses, selection, "cursor", true)).toEqual(["claude", "codex", "cursor"]);
  expect(selectableEngines(harnesses, selection, "vibe", true)).toEqual(["claude", "codex", "vibe"]);
  expect(selectableEngines(harnesses, selection, "gone", true)).toEqual(["gone", "claude", "codex"]);
  // The app itself is eligible, so the reason can only come from its absence in the selection.
  expect(engineIneligibility("opencode", harnesses, selection)).toBe("newChat.ineligible.disabled");
  expect(engineIneligibility("cursor", harnesses, selection)).toBe("newChat.ineligible.loggedOut");
});

// One ready app outweighs all reasons, then a used-up quota comes before a missing sign-in, and
// that before a disabled app. The pairs are listed in both orders to show that rank decides, not
// position.
it.each<[string, readonly (readonly [string, Reason])[], string | null]>([
  [
    "one app is ready",
    [
      ["codex", "rate_limited"],
      ["claude", "eligible"],
    ],
    null,
  ],
  [
    "a quota is used up",
    [
      ["codex", "rate_limited"],
      ["claude", "not_logged_in"],
    ],
    "rateLimited",
  ],
  [
    "a quota is used up, listed last",
    [
      ["claude", "not_logged_in"],
      ["codex", "rate_limited"],
    ],
    "rateLimited",
  ],
  [
    "a sign-in is missing",
    [
      ["claude", "not_logged_in"],
      ["codex", "disabled"],
    ],
    "loggedOut",
  ],
  [
    "a sign-in is missing, listed last",
    [
      ["codex", "disabled"],
      ["claude", "not_logged_in"],
    ],
    "loggedOut",
  ],
  ["no chosen app is there", [], "notFound"],
])("tells why Mivo can choose no AI app, or that it can: %s", (_, listed, reason) => {
  const harnesses = listed.map(([id, routing]) => engine(id, routing));
  // Null passes through `&&` unchanged and stands for no reason; a word becomes the full message
  // key.
  const key = reason && `newChat.ineligible.${reason}`;
  expect(engineIneligibility("", harnesses, ["claude", "codex"])).toBe(key);
});

const facts = (harnesses: readonly Harness[], more: Partial<EngineFacts> = {}): EngineFacts => ({
  harnesses,
  error: null,
  loaded: true,
  engines: ["claude", "codex"],
  byHarness: new Map(),
  errors: new Map(),
  disabledModels: new Map(),
  ...more,
});
const failed = { code: "internal_error", message: "" } as const;

it("keeps no chat back while the AI apps are not known, but lets Mivo choose none that the person did not", () => {
  // The list is empty in all three checks, so only the loading state and the choice make the
  // difference. After an error a named app passes, while "" is held back.
  expect(engineVerdict(facts([], { loaded: false }), "", true).reason).toBeNull();
  expect(engineVerdict(facts([], { error: failed }), "claude", true).reason).toBeNull();
  expect(engineVerdict(facts([], { error: failed }), "", true).reason).toBe(
    "newChat.ineligible.selectionPending",
  );
});

it("knows which AI app will start, which ones could, and which ones wait for a sign-in", () => {
  const off = { disabledModels: new Map([["codex", ["mini"]]]) };
  const models = { models: [{ id: "mini", name: "Mini" }], default_model: null };
  const known = facts([engine("claude", "eligible"), engine("codex", "eligible")]);
  // With two apps able to start, `startEngine` stays "".
  expect(engineVerdict(known, "", true)).toMatchObject({
    startEngine: "",
    alternatives: ["claude", "codex"],
  });
  // Codex has a single model, which is switched off, and so cannot start. Claude has no catalogue
  // here and still counts, which leaves it as the only one.
  const withoutModels = { ...known, ...off, byHarness: new Map([["codex", models as never]]) };
  expect(engineVerdict(withoutModels, "", true).startEngine).toBe("claude");

  const out = facts([engine("claude", "not_logged_in"), engine("codex", "not_logged_in")]);
  expect(engineVerdict(out, "", true).signedOut).toEqual(["claude", "codex"]);
  const removed = engine("codex", "not_logged_in", { added: false });
  const without = facts([engine("claude", "not_logged_in"), removed]);
  expect(engineVerdict(without, "", true).signedOut).toEqual(["claude"]);
});

it("tells when the first quota is back that keeps the chat from starting", () => {
  // The first number resets the five-hour quota and the second the weekly one; with one number,
  // `weekly` is undefined. Both are fully used.
  const quota = (...resets: readonly number[]) => {
    const [five_hour, weekly] = resets.map((resets_at) => ({ used_percent: 100, resets_at }));
    return { quota: { five_hour, weekly, unknown: null } as Harness["quota"] };
  };
  const used = facts([
    engine("claude", "rate_limited", quota(1, 9)),
    engine("codex", "rate_limited", quota(5)),
  ]);
  // Claude needs both its quotas back, so it waits until the later of 1 and 9. Codex is back at 5,
  // and the earlier of 9 and 5 is what the chat waits for. With claude chosen, only its 9 counts.
  expect(engineVerdict(used, "", true).limit).toEqual({ engines: ["claude", "codex"], resetsAt: 5 });
  expect(engineVerdict(used, "claude", true).limit).toEqual({ engines: ["claude"], resetsAt: 9 });
});

// Each row gives the overrides for the group, the chosen model and the expected labels. The app's
// own choice leads unless its default model is off, and a chosen model that is off or gone is
// added at the end.
it.each([
  ["all models and the app's own choice", {}, "", ["engines.modelDefault", "Big", "small"]],
  ["no model that is off", { disabledModels: ["small"] }, "", ["engines.modelDefault", "Big"]],
  ["not the app's choice where that is off", { disabledModels: ["big"] }, "", ["small"]],
  ["the chosen model though it is off", { disabledModels: ["big"] }, "big", ["small", "Big"]],
  ["the chosen model though it is gone", {}, "old", ["engines.modelDefault", "Big", "small", "old"]],
  ["nothing where all is off", { disabledModels: ["big", "small"] }, "", null],
])("offers of an AI app %s", (_, more, model, labels) => {
  // The second model has an empty name, so its id is expected as the label.
  const models = [
    { id: "big", name: "Big" },
    { id: "small", name: "" },
  ];
  const group = { id: "claude", outOfQuota: false, models, defaultModel: "big", ...more };
  // The translator returns its key, so the expected labels can hold message keys.
  const rows = menuRows(group, { engine: "claude", model }, (key) => key);
  expect(rows?.map(({ label }) => label) ?? null).toEqual(labels);
});

/*
 * Checks how the list of AI apps is asked for, merged and waited for, against a Runtime whose tool
 * calls are mocked. The tests drive the real stores for harnesses, models and the app API level,
 * which are module state and are therefore reset before each test. They cover the arguments sent
 * for each app API level, the settling of removals, the order in which lists win, the wait for
 * Claude and the version that folder limits need.
 */
import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { installRuntimePort } from "@mivo/shared/runtime/calling/port";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../../device/testing";
import { setAppApi } from "../../stores/connection";
import { getHarnessState, resetHarnesses, setHarnesses } from "../../stores/harnesses";
import { resetModels } from "../../stores/models";
import { claudeDiscoveryFailed, waitForClaudeDiscovery } from "./claude-discovery";
import { claudeTooOldForLimits } from "./folder-limits";
import { type HarnessRefresh, listHarnesses } from "./harness-list";
import { createHarnessRefresher, refreshHarnesses } from "./harness-refresher";
import { beginEngineRemoval, settleEngineRemovals } from "./removals";

const callTool = vi.fn<RuntimeConnection["callTool"]>();
const tools = callerOver({ callTool });
const account = { organization_id: "org", user_id: "person" };

beforeEach(() => {
  testPage();
  callTool.mockReset();
  setAppApi(null);
  resetHarnesses();
  resetModels();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // Rows that sign in put an account into the port, which would otherwise still be there for the
  // signed-out rows that follow.
  installRuntimePort({});
});

const harness = (id: string, fields: Partial<Harness> = {}): Harness => ({
  id,
  adapter: id,
  enabled: true,
  installed: true,
  version: "1.0.0",
  logged_in: true,
  capabilities: [],
  health: "healthy",
  quota: null,
  routing_reason: "disabled",
  ...fields,
});
const answer = (app_api: number, ...harnesses: readonly Harness[]) => ({
  structuredContent: { harnesses, app_api },
});

/**
 * What a signed-in page adds once the level is known to be high enough; signed out, only the
 * policy argument is sent.
 */
const current = { copilot_policy: true, app_membership: true };
const blocked = harness("copilot", { health: "unsupported" });

// Each row lists the arguments of the calls in order. In the first, neither the level is known nor
// the refresh sent at once: the first call is empty and learns level 128, and the second carries
// the refresh with the newer arguments. In the fourth there is no account, so the refresh goes
// first, and the blocked Copilot in the answer causes the second call.
it.each<
  [
    known: number | null,
    signedIn: boolean,
    refresh: HarnessRefresh,
    answered: number,
    calls: readonly object[],
  ]
>([
  [null, true, true, 128, [{}, { refresh: true, ...current }]],
  [null, true, true, 100, [{}, { refresh: true }]],
  [null, true, false, 128, [{}, current]],
  [null, false, true, 128, [{ refresh: true }, { copilot_policy: true }]],
  [100, true, true, 100, [{ refresh: true }]],
  [128, true, "check-again", 128, [{ refresh: true, refresh_capabilities: true, ...current }]],
  [128, false, false, 128, [{ copilot_policy: true }]],
])("asks a Runtime of level %s (signed in: %s, refresh: %s), which has %s", async (...row) => {
  const [known, signedIn, refresh, answered, calls] = row;
  if (signedIn) installRuntimePort({ account: () => account, settings: () => account });
  setAppApi(known);
  callTool.mockResolvedValue(answer(answered, blocked));
  expect(await listHarnesses(tools, refresh)).toEqual({
    ok: true,
    data: { harnesses: [blocked], appApi: answered },
  });
  // The scope is taken out of the arguments, so that rows compare only what depends on level and
  // refresh.
  const asked = callTool.mock.calls.map(
    ([
      {
        arguments: { app_scope: _, ...args },
      },
    ]) => args,
  );
  expect(asked).toEqual(calls);
});

it("settles a removal with the first list that was asked for after it ended", () => {
  const signal = new AbortController().signal;
  // Beginning a removal again returns the one that still stands, so a different id shows that the
  // list has settled the earlier one.
  const isSettledBy = (settle: (harnesses: readonly Harness[]) => void, id: string) => {
    settle([harness("codex", { added: false })]);
    const next = beginEngineRemoval("scope", "codex", signal);
    return next.id !== id;
  };
  // The order matters: this list is asked for before the removal begins, the next one while it
  // runs, and neither may settle it.
  const askedBefore = settleEngineRemovals("scope");
  const removal = beginEngineRemoval("scope", "codex", signal);
  const askedDuring = settleEngineRemovals("scope");
  expect([isSettledBy(askedBefore, removal.id), isSettledBy(askedDuring, removal.id)]).toEqual([
    false,
    false,
  ]);
  beginEngineRemoval("scope", "codex", signal).running = false;
  expect(isSettledBy(settleEngineRemovals("scope"), removal.id)).toBe(true);
});

it("joins a full refresh, and lets what was asked for alone win over the list of the start", async () => {
  const models = { publish: vi.fn(async () => {}), cancel: () => {} };
  const refresher = createHarnessRefresher({
    schedule: () => () => {},
    activeTools: () => tools,
    generation: () => 1,
    compatible: () => {},
    models,
  });
  setAppApi(128);
  callTool.mockResolvedValue(answer(128, harness("codex", { version: "2.0.0" })));
  await Promise.all([refreshHarnesses(true), refreshHarnesses(true)]);
  expect(callTool).toHaveBeenCalledTimes(1);

  // The snapshot taken here holds Codex 2.0.0. Claude 3.0.0 arrives after it and so survives the
  // start list, while the unchanged Codex gives way to 1.0.0.
  const ticket = refresher.opened();
  callTool.mockResolvedValue(answer(128, harness("claude", { version: "3.0.0" })));
  await refreshHarnesses(true, false, "claude");
  const startList = { harnesses: [harness("claude"), harness("codex")], appApi: 128 };
  await refresher.publishStartup(tools, 1, ticket, { ok: true, data: startList });
  const versions = () => getHarnessState().harnesses.map(({ id, version }) => `${id} ${version}`);
  expect(versions()).toEqual(["claude 3.0.0", "codex 1.0.0"]);

  // The mock still answers with Claude alone, so Codex would vanish from the list if this answer
  // were published after the stop.
  const late = refreshHarnesses(true);
  refresher.stop();
  await late;
  expect(versions()).toEqual(["claude 3.0.0", "codex 1.0.0"]);
});

it("waits for an answer about Claude that is neither stored nor old", async () => {
  vi.useFakeTimers();
  const found = waitForClaudeDiscovery("chat");
  const missing = waitForClaudeDiscovery("other-chat");
  expect(waitForClaudeDiscovery("chat")).toBe(found);
  // A stale entry does not count as found, so both waits go on until the same app is set without
  // the mark.
  setHarnesses([harness("claude", { command_path: "/claude", stale: true })]);
  vi.advanceTimersByTime(119_999);
  expect(claudeDiscoveryFailed("chat")).toBe(false);
  setHarnesses([harness("claude", { command_path: "/claude" })]);
  expect(await Promise.all([found, missing])).toEqual([true, true]);

  // The settled wait has left the store, so with an empty list the same key starts a new one.
  // After its timeout the failure is remembered, and asking again gives false at once.
  setHarnesses([]);
  const late = waitForClaudeDiscovery("chat");
  vi.advanceTimersByTime(120_000);
  expect([await late, claudeDiscoveryFailed("chat"), await waitForClaudeDiscovery("chat")]).toEqual([
    false,
    true,
    false,
  ]);
});

// A pre-release counts as older only where all three numbers are equal: 2.1.295-beta is too old,
// but 2.2.0-beta is decided by its second number. Numbers compare as numbers, so 10 is above 2,
// and a version that cannot be read is too old.
it.each([
  ["2.1.295", false],
  ["2.1.295+build.4", false],
  ["2.1.295-beta", true],
  ["2.1.294", true],
  ["2.2.0-beta", false],
  ["10.0.0", false],
  ["newest", true],
])("knows whether Claude %s is too old for folder limits", (version, expected) => {
  setHarnesses([harness("claude", { command_path: "/claude", version })]);
  expect(claudeTooOldForLimits()).toBe(expected);
});

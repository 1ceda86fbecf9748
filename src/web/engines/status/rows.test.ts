/*
 * Pins down what people are told of each AI app, and what they are offered, for given reports,
 * running actions and coworkers. Small builders make the inputs, engineRows turns them into rows,
 * and the checks read the status, the action, the setup phase or the text key from those. No
 * component or store takes part, so a case is fully described by its inputs.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import type { EngineActionState } from "../actions/operations";
import {
  type EngineRowInputs,
  type EngineStatusRow,
  engineRowAction,
  engineRows,
  engineSetupPhase,
  setupRows,
  withDiscovery,
} from "./rows";
import { engineBadgeStatus, engineDetailStatus, engineStatusKey } from "./words";

/**
 * An app with nothing wrong, so that a case names only what differs. The cast lets it leave out
 * the other fields of a Harness.
 */
const harness = (id: EngineId, fields: Partial<Harness> = {}) =>
  ({ id, adapter: id, installed: true, logged_in: true, health: "healthy", ...fields }) as Harness;
const doing = (id: EngineId, state: EngineActionState) => new Map([[id, { state }]]);
/**
 * With null she works on no app, and so must not turn any row to "inUse".
 */
const ada = (engine: EngineId | null) => ({ name: "Ada", engine });
/**
 * Without loading set, an app missing from the list counts as "notInstalled" and not as "loading".
 */
const NOTHING: EngineRowInputs = { harnesses: [], coworkers: [], actions: new Map() };

/** The row of one app, of which the Runtime says this. */
function rowOf(id: EngineId, fields: Partial<Harness> | null, inputs: Partial<EngineRowInputs> = {}) {
  // Null leaves the app out of the list, while an empty object lists it as healthy and signed in.
  const harnesses = fields === null ? [] : [harness(id, fields)];
  const row = engineRows({ ...NOTHING, harnesses, ...inputs }).find((one) => one.id === id);
  // Also narrows the type, so that the cases can use the row without a check.
  if (!row) throw new Error(`No row of ${id}`);
  return row;
}

// Many cases guard the order of the checks. A blocked policy beats "installing", since obstacles
// are read before actions. An unknown sign-in gives "loggedOut" for a healthy codex, "unchecked"
// for an unhealthy one, and "ready" for a healthy opencode. With installed null, the last known
// description stands in, unless that one was blocked by a policy. The rows are built with the
// table, so an error in rowOf shows before any case runs.
it.each<[string, EngineStatusRow, EngineStatusRow["status"], ReturnType<typeof engineRowAction>]>([
  ["before the first list", rowOf("claude", null, { loading: true }), "loading", null],
  ["unknown to the Runtime", rowOf("claude", null), "notInstalled", "install"],
  ["ready", rowOf("claude", {}), "ready", null],
  ["with somebody who works on it", rowOf("claude", {}, { coworkers: [ada("claude")] }), "inUse", null],
  ["with somebody on no app", rowOf("claude", {}, { coworkers: [ada(null)] }), "ready", null],
  ["signed out", rowOf("claude", { logged_in: false }), "loggedOut", "logIn"],
  ["signed out in a terminal", rowOf("vibe", { logged_in: false }), "loggedOut", "checkAgain"],
  ["without a sign-in of its own", rowOf("opencode", { logged_in: null }), "ready", null],
  ["nobody knows of a sign-in", rowOf("codex", { logged_in: null }), "loggedOut", "logIn"],
  [
    "failing at everything",
    rowOf("codex", { logged_in: null, health: "unhealthy" }),
    "unchecked",
    "checkAgain",
  ],
  [
    "failing without a sign-in of its own",
    rowOf("opencode", { logged_in: null, health: "unhealthy" }),
    "unchecked",
    "checkAgain",
  ],
  [
    "its sessions miss a sign-in",
    rowOf("codex", {}, { needingLogin: new Set(["codex"]) }),
    "loggedOut",
    "logIn",
  ],
  [
    "a look that found out nothing, after one that did",
    rowOf("codex", { installed: null }, { lastKnown: new Map([["codex", harness("codex")]]) }),
    "ready",
    null,
  ],
  [
    "the same after a policy was in the way",
    rowOf(
      "copilot",
      { installed: null },
      { lastKnown: new Map([["copilot", harness("copilot", { copilot_mcp_blocked: true })]]) },
    ),
    "unchecked",
    "checkAgain",
  ],
  [
    "a policy is in the way of an install",
    rowOf("copilot", { copilot_mcp_blocked: true }, { actions: doing("copilot", "installing") }),
    "policyBlocked",
    "checkAgain",
  ],
  [
    "a sign-in is open",
    rowOf("codex", { logged_in: false }, { actions: doing("codex", "loggingIn") }),
    "loggedOut",
    "openBrowser",
  ],
  [
    "installed and never found",
    rowOf("codex", null, { actions: doing("codex", "detectionFailed") }),
    "unchecked",
    "checkAgain",
  ],
])("tells of an app: %s", (_case, row, status, action) => {
  expect(row.status).toBe(status);
  // Called without its second argument, so "notInstalled" gives "install" and not "checkAgain".
  expect(engineRowAction(row)).toBe(action);
});

it("asks for a sign-in only where somebody's work waits for it", () => {
  // The status is "loggedOut" both times; only the coworker turns signedOut on.
  expect(rowOf("claude", { logged_in: false }).signedOut).toBe(false);
  expect(rowOf("claude", { logged_in: false }, { coworkers: [ada("claude")] }).signedOut).toBe(true);
});

it("goes by the looks at single apps where no list knows of them", () => {
  const rows = engineRows({ ...NOTHING, harnesses: [harness("codex", { installed: false })] });
  // codex is pending although the list holds it: its listed "notInstalled" has to win over the
  // look.
  const discovery = { pending: ["claude", "codex"], failed: ["vibe"] };
  const harnesses = [harness("codex", { installed: false })];
  const statuses = Object.fromEntries(
    withDiscovery(rows, harnesses, discovery).map(({ id, status }) => [id, status]),
  );
  // claude and vibe change from "notInstalled" through their looks; cursor had none and stays.
  // Apps not named here are not compared.
  expect(statuses).toMatchObject({
    claude: "loading",
    codex: "notInstalled",
    vibe: "unchecked",
    cursor: "notInstalled",
  });
});

// "checking" wins even though claude is ready, because codex is pending and unlisted. An
// unsupported app is installed, yet counts as "missing", as signing in would not help.
it.each<[string, readonly Harness[], readonly string[], string]>([
  ["one is still looked at", [harness("claude")], ["codex"], "checking"],
  ["one can work", [harness("claude")], [], "detected"],
  ["one is signed out", [harness("claude", { logged_in: false })], [], "loggedOut"],
  ["one can't run here", [harness("claude", { health: "unsupported" })], [], "missing"],
  ["there is none", [], [], "missing"],
])("leads through the first choice: %s", (_case, harnesses, pending, phase) => {
  const rows = engineRows({ ...NOTHING, harnesses });
  expect(engineSetupPhase(setupRows(rows, harnesses, { pending, failed: [] }))).toBe(phase);
});

it("says the same of an app wherever it stands", () => {
  const installing = rowOf("codex", null, { actions: doing("codex", "installing") });
  expect(engineStatusKey(installing)).toBe("setup.chooseEngines.state.installing");
  expect(engineDetailStatus(installing)).toBe("engines.detail.installing");
  // An open sign-in leaves the status at "loggedOut" and only sets waiting, so these words can't
  // come from the status alone.
  const waiting = rowOf("antigravity", { logged_in: false }, { actions: doing("antigravity", "loggingIn") });
  expect(engineStatusKey(waiting)).toBe("engines.antigravity.starting");
  expect(engineDetailStatus(waiting)).toBe("engines.antigravity.starting");
  // This row has no coworkers and is "ready" by itself: "inUse" comes from the arguments, and the
  // last one takes it back.
  expect(engineBadgeStatus(rowOf("codex", {}), true, false)).toBe("inUse");
  expect(engineBadgeStatus(rowOf("codex", {}), true, true)).toBe("ready");
});

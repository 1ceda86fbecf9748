import { expect, it } from "vitest";
import { openFirstRunStep } from "../first-run/steps";
import { type AccountState, SIGNED_OUT } from "../stores/account";
import {
  type AppScreen,
  type AppState,
  accountScreen,
  appData,
  appScreen,
  type RecordsState,
} from "./app-screen";

const account = { user_id: "u", organization_id: "o", email: "mia@example.org" };
const signedIn: AccountState = { ...SIGNED_OUT, phase: "signedIn", account };

it.each<[state: AccountState, screen: string]>([
  [{ ...SIGNED_OUT, phase: "loading" }, "splash"],
  [SIGNED_OUT, "signedOut"],
  [{ ...SIGNED_OUT, error: "failed" }, "signedOut"],
  [{ ...SIGNED_OUT, error: "update_required" }, "updateRequired"],
  [signedIn, "workspace"],
  [{ ...signedIn, offline: true }, "workspace"],
  [{ ...signedIn, error: "failed" }, "workspace"],
  [{ ...signedIn, error: "update_required" }, "updateRequired"],
])("shows for the account %j the screen %s", (state, screen) => {
  expect(accountScreen(state)).toBe(screen);
});

const ready: AppState = {
  connected: true,
  unreachable: null,
  outdated: false,
  copyBoard: null,
  showApp: true,
  firstRunStep: null,
  failure: null,
};
const waiting: Partial<AppState> = { showApp: false };
const failing = (code: NonNullable<AppState["failure"]>["code"]): Partial<AppState> => ({
  ...waiting,
  failure: { code },
});
const lost: Partial<AppState> = { connected: false, showApp: false, unreachable: "refused" };
const copyBoard = "copy-permission";

// Each rule, and against it all that a later rule would show.
it.each<[rule: string, state: Partial<AppState>, screen: AppScreen]>([
  ["records being asked for again", { ...lost, ...failing("reconnecting") }, { kind: "reconnecting" }],
  [
    "records that cannot be read",
    { ...lost, failure: { code: "invalid", details: "chats" } },
    { kind: "appData", error: { code: "invalid", details: "chats" } },
  ],
  ["a failed connection", { ...lost, outdated: true }, { kind: "unreachable", code: "refused" }],
  ["no connection yet", { connected: false, showApp: false, outdated: true }, { kind: "starting" }],
  ["an old Runtime", { outdated: true, copyBoard }, { kind: "outdated" }],
  ["permission texts", { ...failing("outdated"), copyBoard }, { kind: "copyBoard", board: copyBoard }],
  [
    "expansion texts",
    { firstRunStep: "aiApps", copyBoard: "copy-expansion" },
    { kind: "copyBoard", board: "copy-expansion" },
  ],
  ["a Runtime without records", { ...failing("outdated"), firstRunStep: "aiApps" }, { kind: "outdated" }],
  [
    "records out of reach",
    { ...failing("unavailable"), firstRunStep: "aiApps" },
    { kind: "appData", error: { code: "unavailable" } },
  ],
  ["the first step", { ...waiting, firstRunStep: "signIn" }, { kind: "firstRun", step: "signIn" }],
  ["a later step", { ...waiting, firstRunStep: "startChat" }, { kind: "firstRun", step: "startChat" }],
  ["nothing in the way", {}, { kind: "app" }],
  ["records on their way", waiting, { kind: "starting" }],
])("shows one screen for %s", (_rule, state, screen) => {
  expect(appScreen({ ...ready, ...state })).toEqual(screen);
});

const loaded: RecordsState = {
  connected: true,
  step: "done",
  firstRunKnown: true,
  firstRunEarly: false,
  allLoaded: true,
  error: null,
};
const early = { ...loaded, firstRunEarly: true, allLoaded: false };
const unread = { ...loaded, firstRunKnown: false, allLoaded: false };

it.each<[name: string, state: RecordsState, shown: ReturnType<typeof appData>]>([
  ["all records", loaded, { showApp: true, firstRunStep: null, failure: null }],
  ["the first page of records", early, { showApp: true, firstRunStep: null, failure: null }],
  [
    "that page in the middle of the first steps",
    { ...early, step: "aiApps" },
    { showApp: false, firstRunStep: null, failure: null },
  ],
  [
    "all records in the middle of the first steps",
    { ...loaded, step: "aiApps" },
    { showApp: false, firstRunStep: "aiApps", failure: null },
  ],
  [
    "a failure while connected",
    { ...unread, error: { code: "unavailable" } },
    { showApp: false, firstRunStep: null, failure: { code: "unavailable" } },
  ],
  [
    "broken records without a connection",
    { ...unread, connected: false, error: { code: "invalid" } },
    { showApp: false, firstRunStep: null, failure: { code: "invalid" } },
  ],
  [
    "an old Runtime without a connection",
    { ...unread, connected: false, error: { code: "outdated" } },
    { showApp: false, firstRunStep: null, failure: null },
  ],
  [
    "a failed write later on",
    { ...loaded, error: { code: "invalid" } },
    { showApp: true, firstRunStep: null, failure: null },
  ],
])("judges by %s whether the app can be shown", (_name, state, shown) => {
  expect(appData(state, openFirstRunStep(state.step, false))).toEqual(shown);
});

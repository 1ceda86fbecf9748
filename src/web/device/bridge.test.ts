/*
 * Runs the page's bridge helpers, and the connection, update, computer use and window code built
 * on them, against bridges that have just the members a test needs. A new fake page and an empty
 * list of report sites are set up before each test, so a test can check what a helper gives back
 * and also which failures it reported. The stubbed globals and the reporter are undone afterwards.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { type HandledContext, installHandledReporter } from "@mivo/shared/report/handled";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  COMPUTER_USE_NOTICE_EVENT,
  prepareComputerUse,
  readComputerUseNotice,
  rememberComputerUse,
} from "../runtime/computer-use";
import { acceptUpdateStatus, isBuildStale, readUpdateStatus } from "../updates/update-status";
import { bridgeOf, featureOff, readAppVersion, setBridgeSource } from "./bridge";
import { isConnection, readConnection, reconnectRuntime } from "./connection";
import { testPage } from "./testing";
import { bindWindowState, isNaturalScrolling } from "./window-state";

/** A bridge with these members only, as a page outside the desktop has one. */
const bridgeWith = (members: Partial<MivoBridge>, features: Partial<MivoBridge["features"]> = {}) =>
  ({ features, ...members }) as MivoBridge;

let page: ReturnType<typeof testPage>;
let sites: string[] = [];
beforeEach(() => {
  sites = [];
  page = testPage();
  // Keeps the site alone, in the order of the reports, as that is what the tests compare.
  installHandledReporter((_error: unknown, { site }: HandledContext) => sites.push(site));
});
afterEach(() => {
  installHandledReporter(() => {});
  vi.unstubAllGlobals();
});

/**
 * A member that is there but whose request is rejected, which is not the same case as a missing
 * member.
 */
const fails = () => Promise.reject(new Error("closed"));

it("finds the bridge: the given one, the one set for the whole page, the desktop's", () => {
  const [given, whole, desktop] = [bridgeWith({}), bridgeWith({}), bridgeWith({})];
  expect(bridgeOf()).toBeNull();
  page.mivo = desktop;
  expect(bridgeOf()).toBe(desktop);
  // Null counts as given: the default comes in for undefined alone, so this finds no bridge
  // although the desktop's is there.
  expect(bridgeOf(null)).toBeNull();
  setBridgeSource(whole);
  expect(bridgeOf()).toBe(whole);
  expect(bridgeOf(given)).toBe(given);
  // The source is module state that unstubbing the globals does not touch, so without this line
  // later tests would still get `whole`.
  setBridgeSource(null);
  expect(bridgeOf()).toBe(desktop);
});

it("takes a feature that a bridge says nothing about as possible", () => {
  expect(featureOff("localHost")).toBe(false);
  expect(featureOff("localHost", bridgeWith({}))).toBe(false);
  expect(featureOff("localHost", bridgeWith({}, { localHost: false }))).toBe(true);
});

/** What each request makes of a bridge without its member, of a failure and of a reply that is not valid. */
const notValid = { error: "The Runtime connection result is not valid" };
it.each<
  [
    name: string,
    ask: (bridge: MivoBridge) => Promise<unknown>,
    member: keyof MivoBridge,
    none: unknown,
    failed: unknown,
    site: string,
  ]
>([
  [
    "the connection",
    readConnection,
    "connection",
    { error: "The page has no Runtime connection" },
    notValid,
    "mivo.connection",
  ],
  [
    "a new connection",
    reconnectRuntime,
    "reconnect",
    { error: "The page has no Runtime connection" },
    notValid,
    "mivo.reconnect",
  ],
  ["the build", isBuildStale, "buildStatus", false, false, "mivo.build_status"],
  [
    "an update",
    readUpdateStatus,
    "updateStatus",
    { state: "none" },
    expect.objectContaining({ state: "failed", stage: "check" }),
    "update.check",
  ],
])("asks for %s and never fails", async (_name, ask, member, none, failed, site) => {
  expect(await ask(bridgeWith({}))).toEqual(none);
  // A missing member is an ordinary state of a page outside the desktop, so nothing may be
  // reported for it.
  expect(sites).toEqual([]);
  expect(await ask(bridgeWith({ [member]: fails }))).toEqual(failed);
  expect(
    await ask(bridgeWith({ [member]: async () => ({ url: "http://localhost:80/", token: "t" }) })),
  ).toEqual(failed);
  // The first report comes from the rejection, the second from the reply that does not fit. For
  // `reconnect` alone the two names differ.
  expect(sites).toEqual([site, site === "mivo.reconnect" ? "mivo.connection" : site]);
});

it("reads a connection, the version and a stale build", async () => {
  const connection = { url: "http://127.0.0.1:4000", token: "t", note: "dropped" };
  const read = await readConnection(bridgeWith({ connection: async () => connection }));
  // The result is the parsed reply, not the object that the bridge gave, so the extra `note` is
  // gone.
  expect(read).toEqual({ url: "http://127.0.0.1:4000", token: "t" });
  expect(isConnection(read)).toBe(true);
  expect([null, notValid].some(isConnection)).toBe(false);

  const appVersion = vi.fn(async () => "1.2.3");
  expect(await readAppVersion(bridgeWith({ appVersion }))).toBeNull();
  // Without `health` the version is not even asked for, although the member exists.
  expect(appVersion).not.toHaveBeenCalled();
  expect(await readAppVersion(bridgeWith({ appVersion }, { health: true }))).toBe("1.2.3");
  expect(await isBuildStale(bridgeWith({ buildStatus: async () => "stale" }))).toBe(true);
  expect(sites).toEqual([]);
});

it("reports a failed update once, and not again what the main process reported", () => {
  const failed = { state: "failed", stage: "download", failureId: 7 } as const;
  expect([failed, failed].map(acceptUpdateStatus)).toEqual([failed, failed]);
  acceptUpdateStatus({ ...failed, failureId: 8, reported: true });
  // Id 8 came in marked as reported, so the same id stays silent now that the mark is missing.
  acceptUpdateStatus({ ...failed, failureId: 8 });
  expect(sites).toEqual(["update.download"]);
  // An empty status cannot be read and becomes a failed check. Two equal inputs must give results
  // that differ, so that the second does not pass for the first.
  const [first, second] = [{}, {}].map(acceptUpdateStatus);
  expect(first).toMatchObject({ state: "failed", stage: "check" });
  expect(second).not.toEqual(first);
});

describe("computer use", () => {
  const sessionId = "ses_0199f2a0-0000-7000-8000-000000000001";

  it("gets ready in a language that there is", async () => {
    expect(await prepareComputerUse()).toBe(false);
    const computerUse = vi.fn(async () => true as unknown);
    page.mivo = bridgeWith({ computerUse });
    expect(await prepareComputerUse()).toBe(true);
    // The fake page has an empty `lang`, and the request still has to carry a locale.
    expect(computerUse).toHaveBeenCalledWith({ action: "prepare", locale: "en" });
    computerUse.mockResolvedValue("yes");
    expect(await prepareComputerUse()).toBe(false);
    expect(sites).toEqual(["computer-use.prepare"]);
  });

  it("remembers the session and has the notice read, whatever the main process says", async () => {
    const notice = vi.fn();
    page.addEventListener(COMPUTER_USE_NOTICE_EVENT, notice);
    await rememberComputerUse({ session_id: sessionId });
    page.mivo = bridgeWith({ computerUse: fails });
    await rememberComputerUse({ session_id: sessionId, state: "running" });
    expect(notice).toHaveBeenCalledTimes(2);
    expect(sites).toEqual(["computer-use.remember"]);
    // Input without a session id rejects, and so does reading the notice; a failing bridge is
    // swallowed just where the session is remembered.
    await expect(rememberComputerUse({})).rejects.toThrow();
    await expect(readComputerUseNotice()).rejects.toThrow("closed");
    page.mivo = bridgeWith({ computerUse: async () => sessionId });
    expect(await readComputerUseNotice()).toBe(sessionId);
    page.mivo = undefined;
    expect(await readComputerUseNotice()).toBeNull();
  });
});

it("keeps the window's state, and its zoom in the page's style", () => {
  const style = new Map<string, string>();
  // A map stands in for the style, so that removed properties can be seen as well as set ones.
  const root = {
    style: {
      setProperty: (name: string, value: string) => style.set(name, value),
      removeProperty: (name: string) => style.delete(name),
    },
  };
  // Takes the listener that is handed to the bridge, so the test can push states as the main
  // process would.
  let push: (body: unknown) => void = () => {};
  const onWindowState: MivoBridge["onWindowState"] = (listener) => {
    push = listener;
    return () => {};
  };
  bindWindowState({ documentElement: root } as unknown as Document, bridgeWith({ onWindowState }));
  push({ maximised: true, fullScreen: true, zoom: 1.25, naturalScrolling: false });
  // Does not fit the body's shape and is dropped whole: the zoom stays 1.25 and natural scrolling
  // stays off.
  push({ maximised: "yes" });
  expect(isNaturalScrolling()).toBe(false);
  expect([...style]).toEqual([
    ["--zoom", "1.25"],
    ["--mac-header-band", "var(--spacing-header)"],
  ]);
  // What a push leaves out takes its default, not the value of the push before: zoom falls from
  // 1.25 to 1, natural scrolling is on again, and full screen ends, which removes the header band.
  push({ maximised: true });
  expect(isNaturalScrolling()).toBe(true);
  expect([...style]).toEqual([["--zoom", "1"]]);
});

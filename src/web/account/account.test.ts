import type { AccountReply, AccountRequest } from "@mivo/shared/account/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { testPage } from "../device/testing";
import { accountFlowStore, accountStore, NO_HANDOFF, SIGNED_OUT } from "../stores/account";
import { afterCodeReply } from "./email-code";
import { followAccount, handleAccountEvent } from "./loader";
import {
  applyAccountReply,
  cancelHandoff,
  leaveEmailCodeFlow,
  retryFailedHandoff,
  runAccountOperation,
  runEmailCodeOperation,
  startSignIn,
} from "./operations";

const account = { user_id: "u", organization_id: "o", email: "mia@example.org" };
const signedIn: AccountReply = { ok: true, account, offline: false };
const offline: AccountReply = { ...signedIn, offline: true };
const signedOut: AccountReply = { ok: true, account: null, offline: false };

let asked: AccountRequest["op"][] = [];
/** What the main process answers next; the last answer stays. */
let replies: (AccountReply | Promise<AccountReply>)[] = [];
let features: Partial<MivoBridge["features"]> = {};

beforeEach(() => {
  asked = [];
  features = { localHost: true };
  testPage({ hash: "#/chat/1" });
  setBridgeSource({
    features,
    async account(request: AccountRequest) {
      asked.push(request.op);
      return replies.length > 1 ? replies.shift() : replies[0];
    },
  } as unknown as MivoBridge);
  accountStore.set({ ...SIGNED_OUT, phase: "loading" });
  accountFlowStore.set(NO_HANDOFF);
});
afterEach(() => {
  setBridgeSource(null);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function laterReply() {
  let resolve = (_reply: AccountReply) => {};
  const promise = new Promise<AccountReply>((settle) => {
    resolve = settle;
  });
  return { promise, resolve: (reply: AccountReply) => resolve(reply) };
}

it("ends the page as soon as another person or organization is signed in", () => {
  const accepted = { ok: true, offline: false } as const;
  const reload = vi.fn();
  Object.assign(window.location, { reload });
  applyAccountReply({ ...accepted, account });
  applyAccountReply({ ...accepted, account: { ...account, email: "new@example.org" } });
  expect(window.location.hash).toBe("#/chat/1");
  expect(reload).not.toHaveBeenCalled();
  for (const next of [{ ...account, organization_id: "p" }, null]) {
    accountStore.set({ phase: "signedIn", account, offline: false, error: null });
    applyAccountReply({ ...accepted, account: next });
    expect(accountStore.getSnapshot()).toEqual({ ...SIGNED_OUT, phase: "loading" });
  }
  expect(reload).toHaveBeenCalledTimes(2);
  expect(window.location.hash).toBe("#/");
});

it("keeps the account over a failure, and the demand for an update over what is only remembered", async () => {
  replies = [signedIn, { ok: false, error: "failed" }, { ok: false, error: "update_required" }];
  replies.push(offline, { ok: false, error: "failed" }, signedIn);
  const states: unknown[] = [];
  for (let read = 0; read < 6; read += 1) {
    await runAccountOperation({ op: "read" });
    const { phase, error } = accountStore.getSnapshot();
    states.push(`${phase} ${error}`);
  }
  expect(states).toEqual([
    "signedIn null",
    "signedIn failed",
    "signedIn update_required",
    "signedIn update_required",
    "signedIn update_required",
    "signedIn null",
  ]);
});

it("signs in once at a time, and takes the late end of a cancelled sign-in for what it is", async () => {
  const { promise, resolve } = laterReply();
  replies = [promise, signedOut];
  const signIn = startSignIn();
  expect(await startSignIn()).toBe(false);
  handleAccountEvent({ event: "opened" });
  handleAccountEvent({ event: "unopened", address: "https://sign.in/" });
  expect(accountFlowStore.getSnapshot().active).toMatchObject({
    phase: "waiting",
    address: "https://sign.in/",
  });
  await cancelHandoff();
  expect(asked).toEqual(["signIn", "cancel"]);
  resolve(signedIn);
  expect(await signIn).toBe(true);
  expect(accountStore.getSnapshot().phase).toBe("signedIn");
  expect(accountFlowStore.getSnapshot()).toEqual(NO_HANDOFF);
});

it("offers a failed sign-in again", async () => {
  replies = [{ ok: false, error: "secure_storage" }, signedIn];
  expect(await startSignIn()).toBe(false);
  expect(accountStore.getSnapshot().error).toBe("secure_storage");
  retryFailedHandoff();
  await vi.waitFor(() => expect(accountStore.getSnapshot().phase).toBe("signedIn"));
});

it("takes no answer about an e-mail code after the person went back", async () => {
  const emailLink = { phase: "sent", email: "mia@example.org" } as const;
  const { promise, resolve } = laterReply();
  replies = [promise, signedOut];
  const sending = runEmailCodeOperation({ op: "sendEmailCode" });
  await leaveEmailCodeFlow();
  resolve({ ...signedOut, emailLink } as AccountReply);
  expect(await sending).toMatchObject({ ok: true });
  expect(accountStore.getSnapshot()).toEqual(SIGNED_OUT);
});

it("asks ever more rarely while our servers are out of reach, and at once when the network is back", async () => {
  vi.useFakeTimers({ now: 0 });
  replies = [offline];
  const times: number[] = [];
  const stopCounting = accountStore.subscribe(() => times.push(Date.now() / 1000));
  const stop = followAccount();
  await vi.advanceTimersByTimeAsync(800_000);
  expect(times).toEqual([0, 30, 90, 210, 450, 750]);
  window.dispatchEvent(new Event("online"));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(times.slice(6)).toEqual([800, 830]);
  replies = [signedIn];
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.advanceTimersByTimeAsync(900_000);
  expect(times.slice(8)).toEqual([890]);
  stop();
  stopCounting();
  expect(vi.getTimerCount()).toBe(0);
});

it("finds out, when the person comes back, that a sign-in from before a reload has ended", async () => {
  replies = [signedOut, signedIn];
  const stop = followAccount();
  await vi.waitFor(() => expect(accountStore.getSnapshot().phase).toBe("signedOut"));
  window.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(accountStore.getSnapshot().phase).toBe("signedIn"));
  stop();
});

it("shows the sign-in when nobody answers", async () => {
  vi.useFakeTimers();
  replies = [new Promise(() => {})];
  const stop = followAccount();
  await vi.advanceTimersByTimeAsync(4999);
  expect(accountStore.getSnapshot().phase).toBe("loading");
  await vi.advanceTimersByTimeAsync(1);
  expect(accountStore.getSnapshot().phase).toBe("signedOut");
  stop();
});

const form = { busy: "verify", error: "send", attemptsUsedUp: false, limit: null, refused: false } as const;

it.each([
  ["send", signedOut, { error: null, limit: null }],
  ["send", { ...signedOut, retryAt: 7 }, { error: null, limit: 7, refused: false }],
  ["send", { ok: false, error: "rate_limited", retryAt: 7 }, { error: null, limit: 7 }],
  ["send", { ok: false, error: "rate_limited" }, { limit: "unknown" }],
  ["send", { ok: false, error: "failed" }, { error: "send" }],
  ["verify", { ok: false, error: "rate_limited" }, { attemptsUsedUp: true, error: null, limit: null }],
  ["verify", { ok: false, error: "invalid_request" }, { error: "invalid" }],
  ["verify", { ok: false, error: "failed" }, { error: "unavailable" }],
] as const)("says after a try to %s a code what came of it: %j", (kind, reply, shown) => {
  expect(afterCodeReply(form, kind, reply)).toMatchObject({ ...shown, busy: null });
});

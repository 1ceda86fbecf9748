import {
  type AccountReply,
  type AccountRequest,
  type EmailLink,
  withoutAccountFeatures,
} from "@mivo/shared/account/contract";
import { accountRequests } from "@mivo/shared/bridge/requests/account";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf } from "../device/bridge";
import {
  type AccountRefusal,
  accountFlowStore,
  accountStore,
  type Handoff,
  NO_HANDOFF,
  profileStore,
  SIGNED_OUT,
} from "../stores/account";
import { mayLeaveDrafts } from "../stores/kept-drafts";

type Accepted = Extract<AccountReply, { readonly ok: true }>;

const FAILED = { ok: false, error: "failed" } as const;

/** Rises whenever an answer about an e-mail code that is still under way would come too late. */
let emailCodeGeneration = 0;
let isFirstCodeSent = false;
let lastHandoffId = 0;

/** Asks the main process, which keeps the account. Faults are reported under `site`, refusals are not. */
export async function accountRequest(request: AccountRequest, site: string): Promise<AccountReply> {
  const bridge = bridgeOf();
  if (!bridge?.account) return FAILED;
  try {
    return await askBridge(bridge, accountRequests.account, request);
  } catch (error) {
    reportHandledError(error, { site });
    return FAILED;
  }
}

/** Whether the request was granted; the page then shows what came of it, and otherwise why not. */
export async function runAccountOperation(request: AccountRequest): Promise<boolean> {
  // Afterwards the Runtime takes nothing more that is this person's.
  if (request.op === "signOut" && !(await mayLeaveDrafts())) return false;
  const reply = await accountRequest(request, "account.action");
  if (reply.ok) applyAccountReply(reply);
  else applyAccountFailure(reply.error, request.op === "read");
  return reply.ok;
}

export function applyAccountReply({ account, offline, emailLink, profile, lost }: Accepted): void {
  const known = accountStore.getSnapshot();
  // What is remembered of the account cannot say that this version serves again.
  if (known.error === "update_required" && offline) return;
  followEmailLink(known.emailLink, emailLink);
  const isSameOwner =
    known.account?.user_id === account?.user_id &&
    known.account?.organization_id === account?.organization_id;
  if (!isSameOwner && known.account) {
    endPage();
    return;
  }
  profileStore.set(profile ?? null);
  accountStore.set({
    phase: account ? "signedIn" : "signedOut",
    account,
    offline,
    error: null,
    ...(emailLink && { emailLink }),
    ...(lost && { lost }),
  });
}

/** A page works for one person. The next one gets a page of their own, in which nothing can be left of the last. */
function endPage(): void {
  accountStore.set({ ...SIGNED_OUT, phase: "loading" });
  // An edit that is not saved may keep its own person here, and its text is in their drafts.
  const letGo = (event: Event) => event.stopImmediatePropagation();
  window.addEventListener("beforeunload", letGo, { capture: true });
  window.history.replaceState(null, "", "#/");
  window.location.reload();
}

function followEmailLink(known: EmailLink | undefined, next: EmailLink | undefined) {
  if (known?.email !== next?.email) emailCodeGeneration += 1;
  if (!known || !next) isFirstCodeSent = false;
}

function applyAccountFailure(error: AccountRefusal, wasRead = false): void {
  const known = accountStore.getSnapshot();
  if (known.error === "update_required" && error !== "update_required") return;
  accountStore.set({
    ...known,
    account: wasRead ? withoutAccountFeatures(known.account) : known.account,
    phase: known.account ? "signedIn" : "signedOut",
    offline: known.offline && error !== "update_required",
    error,
  });
}

type EmailCodeRequest = Extract<AccountRequest, { readonly op: "sendEmailCode" | "verifyEmailCode" }>;

/** Gives the answer to the screen of the code, which explains a refusal better than a notice. */
export async function runEmailCodeOperation(request: EmailCodeRequest): Promise<AccountReply> {
  const generation = emailCodeGeneration;
  const reply = await accountRequest(request, "account.email-code-host");
  if (reply.ok && generation === emailCodeGeneration) applyAccountReply(reply);
  return reply;
}

/** Whether the screen shall send a code by itself: once for each address. */
export function takeFirstCodeSend(): boolean {
  const isFirst = !isFirstCodeSent;
  isFirstCodeSent = true;
  return isFirst;
}

export function leaveEmailCodeFlow(): Promise<boolean> {
  emailCodeGeneration += 1;
  accountStore.set(SIGNED_OUT);
  return runAccountOperation({ op: "leaveEmailCode" });
}

const isActiveHandoff = (id: number) => accountFlowStore.getSnapshot().active?.id === id;

/** Sends the person on to the browser; there is one such errand at a time. True once it ended well. */
export async function startAccountHandoff(request: AccountRequest, key: string): Promise<boolean> {
  if (accountFlowStore.getSnapshot().active) return false;
  emailCodeGeneration += 1;
  lastHandoffId += 1;
  const id = lastHandoffId;
  accountFlowStore.set({ active: { request, key, phase: "opening", id, address: null }, failed: null });
  const { emailLink: _, ...known } = accountStore.getSnapshot();
  accountStore.set({ ...known, error: null });

  const reply = await accountRequest(request, "account.handoff");
  if (reply.ok) {
    applyAccountReply(reply);
    if (isActiveHandoff(id)) accountFlowStore.set(NO_HANDOFF);
  } else if (isActiveHandoff(id)) {
    accountFlowStore.set({ active: null, failed: { request, key } });
    applyAccountFailure(reply.error);
  }
  return reply.ok;
}

export const SIGN_IN: Handoff = { request: { op: "signIn" }, key: "signIn" };

export const startSignIn = (): Promise<boolean> => startAccountHandoff(SIGN_IN.request, SIGN_IN.key);

export function retryFailedHandoff(): void {
  const { failed } = accountFlowStore.getSnapshot();
  if (failed) void startAccountHandoff(failed.request, failed.key);
}

/** Opens the browser's page again. */
export const reopenHandoff = (): Promise<boolean> => runAccountOperation({ op: "reopen" });

export function cancelHandoff(): Promise<boolean> {
  accountFlowStore.set(NO_HANDOFF);
  return runAccountOperation({ op: "cancel" });
}

import type { MivoBridge } from "@mivo/shared/bridge/members";
import { enginePushes } from "@mivo/shared/bridge/requests/engines";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { followBridge } from "../../device/bridge";
import { useStore } from "../../hooks/use-store";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";
import { clipboardWriter, copyToClipboard } from "../../ui/clipboard";
import { pushToast } from "../../ui/toasts";

/** One run of an AI app's sign-in that can be told from others. */
export interface LoginOperation {
  readonly operationId: string;
  cancel(): void;
}

/** One sign-in being followed. It is the app's current one for as long as `follows` holds it. */
interface Follow {
  readonly operation: LoginOperation;
  /** True for the first who asks: only that one reports a code that was handed over in vain. */
  claimReplyReport?: () => boolean;
}

/** What a person types on the page of an AI app to sign in. */
export const DEVICE_CODE = /\b[A-Z0-9]{4}-[A-Z0-9]{4}\b/;

const follows = new Map<EngineId, Follow>();
const engineLoginOutputStore = createKeyedStore<string>();
const engineLoginFollowStore = createKeyedStore<true>();
const cancelled = new Set<EngineId>();
const toRestart = new Set<EngineId>();
/** Digests of the codes that the person has pasted for Antigravity: one works once, also over several tries. */
const pastedCodes = new Set<string>();
/** By app whose sign-in waits until its work is done: what gives that up. */
const workWaitStore = createKeyedStore<() => void>();

onAppDataReset(resetEngineLogins);

/**
 * Shows what an app's sign-in says, until the returned function is called. That also drops what it said, unless a
 * later sign-in of the app has begun.
 */
export function followEngineLogin(
  engine: EngineId,
  bridge: Pick<MivoBridge, "onEngineLoginOutput"> | null,
  operation: LoginOperation,
): () => void {
  engineLoginOutputStore.set(engine, undefined);
  cancelled.delete(engine);
  if (!bridge) return () => {};
  const follow: Follow = { operation };
  const isCurrent = () => follows.get(engine) === follow;
  let hasCopiedCode = false;
  follows.set(engine, follow);
  engineLoginFollowStore.set(engine, true);

  const unsubscribe = followBridge(bridge, enginePushes.onEngineLoginOutput, (event) => {
    if (event.id !== engine || event.operation_id !== operation.operationId) return;
    if (!isCurrent() || cancelled.has(engine)) return;
    engineLoginOutputStore.set(engine, event.output);
    const code = engine === "copilot" && !hasCopiedCode && DEVICE_CODE.exec(event.output)?.[0];
    if (!code) return;
    hasCopiedCode = true;
    void copyDeviceCode(code);
  });
  return () => {
    unsubscribe();
    if (!isCurrent()) return;
    follows.delete(engine);
    engineLoginOutputStore.set(engine, undefined);
    engineLoginFollowStore.set(engine, undefined);
  };
}

/** The person gave up the sign-in. */
export function cancelFollowedLogin(engine: EngineId): void {
  cancelled.add(engine);
  engineLoginOutputStore.set(engine, undefined);
  engineLoginFollowStore.set(engine, undefined);
  follows.get(engine)?.operation.cancel();
}

/** The person wants to begin the sign-in anew. */
export function cancelFollowedLoginForRestart(engine: EngineId): void {
  toRestart.add(engine);
  cancelFollowedLogin(engine);
}

/** Whether the cancelled sign-in is to begin anew; true once. */
export const takeEngineLoginRestart = (engine: EngineId): boolean => toRestart.delete(engine);

export const engineLoginCancelled = (engine: EngineId): boolean => cancelled.has(engine);

export const engineLoginOperationId = (engine: EngineId): string | undefined =>
  follows.get(engine)?.operation.operationId;

function antigravityFollow(operationId: string): Follow | undefined {
  const follow = follows.get("antigravity");
  return follow?.operation.operationId === operationId ? follow : undefined;
}

/** The digests of the codes pasted for this sign-in, while it runs. */
export const geminiCodeHashesOf = (operationId: string): Set<string> | undefined =>
  cancelled.has("antigravity") || !antigravityFollow(operationId) ? undefined : pastedCodes;

export const forgetPastedCodes = (): void => pastedCodes.clear();

/** A code was handed over: whatever fails from now on is reported once, by whoever claims it first. */
export function claimReplyReport(operationId: string): () => boolean {
  let isClaimed = false;
  const claim = () => {
    const isFirst = !isClaimed;
    isClaimed = true;
    return isFirst;
  };
  const follow = antigravityFollow(operationId);
  if (follow) follow.claimReplyReport = claim;
  return claim;
}

export const replyReportClaim = (operationId: string): (() => boolean) | undefined =>
  antigravityFollow(operationId)?.claimReplyReport;

export const engineLoginOutput = (engine: EngineId): string | undefined => engineLoginOutputStore.get(engine);

export function useEngineLoginOutputs(): ReadonlyMap<string, string> {
  return useStore(engineLoginOutputStore);
}

export function useEngineLoginFollowing(engine: EngineId): boolean {
  return useKeyedStore(engineLoginFollowStore, engine) === true;
}

/** Says that a sign-in waits for the app's work, until it is called with null. */
export const showWorkWait = (engine: EngineId, cancel: (() => void) | null): void =>
  workWaitStore.set(engine, cancel ?? undefined);

export const cancelWorkWait = (engine: EngineId): void => workWaitStore.get(engine)?.();

export const useWorkWaits = (): ReadonlyMap<string, () => void> => useStore(workWaitStore);

/** Whether a sign-in to any app is open. */
export const useIsSigningIn = (): boolean =>
  [useStore(engineLoginFollowStore), useWorkWaits()].some(({ size }) => size > 0);

export async function copyDeviceCode(code: string): Promise<void> {
  if (await copyToClipboard(code, clipboardWriter(), { sensitive: true }))
    pushToast({ tone: "info", title: { key: "engines.signIn.copied" } });
}

export function resetEngineLogins(): void {
  cancelled.clear();
  toRestart.clear();
  follows.clear();
  pastedCodes.clear();
  workWaitStore.clear();
  engineLoginOutputStore.clear();
  engineLoginFollowStore.clear();
}

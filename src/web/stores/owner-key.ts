import { appScopeOf } from "@mivo/shared/records/owner-scope";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore, useStoreSelector } from "../hooks/use-store";
import { currentRoute } from "../router/router";
import { accountStore } from "./account";
import { currentRuntime, onRuntimeChange, useRuntimeClient } from "./current-runtime";

// What one person asked for must not be answered to the next one: whoever waits for an answer goes on only while the
// owner is still the same.

/** For whom the page works, through which connection: the identical object until either changes. */
export interface OwnerKey {
  readonly account: string;
  readonly client: RuntimeCaller | null;
}

function readOwner(): OwnerKey {
  const { phase, account } = accountStore.getSnapshot();
  const identity = [phase, account?.organization_id ?? null, account?.user_id ?? null];
  return { account: JSON.stringify(identity), client: currentRuntime() };
}

const ownerStore = createExternalStore(readOwner());

function renewOwner() {
  const next = readOwner();
  const known = ownerStore.getSnapshot();
  if (next.account !== known.account || next.client !== known.client) ownerStore.set(next);
}
accountStore.subscribe(renewOwner);
onRuntimeChange(renewOwner);

const ownerKey = ownerStore.getSnapshot;
const subscribeOwnerKey = ownerStore.subscribe;
export const useOwnerKey = (): OwnerKey => useStore(ownerStore);

/** Calls once the owner has changed so that the condition no longer holds, until the returned function is called. */
export function whenOwnerChanges(isCurrent: () => boolean, onChange: () => void): () => void {
  return subscribeOwnerKey(() => {
    if (!isCurrent()) onChange();
  });
}

/** What has to stay for an answer to be wanted: the person, also their connection, also the screen they are on. */
type OwnerPart = "account" | "connection" | "screen";

/** Tells from now on whether what holds at this moment still does. */
export function currentOwner(part: OwnerPart = "connection"): () => boolean {
  const { account, client } = ownerKey();
  const route = currentRoute();
  return () =>
    ownerKey().account === account &&
    (part === "account" || ownerKey().client === client) &&
    (part !== "screen" || currentRoute() === route);
}

/** The answer to what was asked, or null when it comes too late to be shown to anybody. */
export async function answerWhile<Answer extends object>(
  isCurrent: () => boolean,
  asked: Promise<Answer>,
): Promise<Answer | null> {
  const answer = await asked;
  return isCurrent() ? answer : null;
}

/** Names the signed-in account to the Runtime; null while nobody is signed in or nothing is connected. */
export function useAppScope(): string | null {
  const client = useRuntimeClient();
  const scope = useStoreSelector(accountStore, ({ account }) => account && appScopeOf(account));
  return client && scope;
}

export function currentAppScope(): string | null {
  const { account } = accountStore.getSnapshot();
  return account && currentRuntime() ? appScopeOf(account) : null;
}

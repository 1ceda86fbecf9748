import type {
  Account,
  AccountReply,
  AccountRequest,
  EmailLink,
  Profile,
} from "@mivo/shared/account/contract";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore, useStoreSelector } from "../hooks/use-store";

export type AccountRefusal = Extract<AccountReply, { readonly ok: false }>["error"];

export interface AccountState {
  readonly phase: "loading" | "signedOut" | "signedIn";
  readonly account: Account | null;
  /** The main process answered without having reached the account service. */
  readonly offline: boolean;
  /** Why the last request failed. */
  readonly error: AccountRefusal | null;
  /** Present while an e-mail address has to be confirmed. */
  readonly emailLink?: EmailLink;
  /** Present where the computer could not keep the person signed in. */
  readonly lost?: true;
}

export const SIGNED_OUT: AccountState = { phase: "signedOut", account: null, offline: false, error: null };

/** What the page knows of the person who is signed in. */
export const accountStore = createExternalStore<AccountState>({ ...SIGNED_OUT, phase: "loading" });

export const profileStore = createExternalStore<Profile | null>(null);

/** What the person goes on with in the browser. */
export interface Handoff {
  readonly request: AccountRequest;
  /** Names what started it. */
  readonly key: string;
}

export interface ActiveHandoff extends Handoff {
  readonly id: number;
  readonly phase: "opening" | "waiting";
  /** Where the person goes on if no browser has opened; null as far as one has. */
  readonly address: string | null;
}

interface AccountFlow {
  readonly active: ActiveHandoff | null;
  readonly failed: Handoff | null;
}

export const NO_HANDOFF: AccountFlow = { active: null, failed: null };
export const accountFlowStore = createExternalStore(NO_HANDOFF);

export const useAccount = (): AccountState => useStore(accountStore);
export const useProfile = (): Profile | null => useStore(profileStore);
export const useAccountFlow = (): AccountFlow => useStore(accountFlowStore);

/** Voice calls are for accounts that have them, while our servers can be reached. */
const hasBrainstorm = ({ account, offline }: AccountState): boolean =>
  !offline && account?.features?.brainstorm === true;

export const useBrainstormEnabled = (): boolean => useStoreSelector(accountStore, hasBrainstorm);

interface AccountIdentity {
  readonly email: string | null;
  readonly picture: string | null;
}

export function useAccountIdentity(): AccountIdentity {
  const email = useStoreSelector(accountStore, ({ account }) => account?.email ?? null);
  const picture = useStoreSelector(profileStore, (profile) => profile?.picture ?? null);
  return { email, picture };
}

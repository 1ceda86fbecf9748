import type { Account, AccountErrorCode, EmailLink } from "@mivo/shared/account/contract";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../stores/use-store";

export interface AccountState {
  readonly phase: "loading" | "signedOut" | "signedIn";
  readonly account: Account | null;
  /** The main process answered without having reached the account service. */
  readonly offline: boolean;
  /** Why the last request failed. */
  readonly error: AccountErrorCode | "failed" | null;
  readonly emailLink?: EmailLink;
}

/** What the page knows of the person who is signed in. */
export const accountStore = createExternalStore<AccountState>({
  phase: "loading",
  account: null,
  offline: false,
  error: null,
});

export function useAccount(): AccountState {
  return useStore(accountStore);
}

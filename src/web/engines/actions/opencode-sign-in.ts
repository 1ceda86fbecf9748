import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../../hooks/use-store";
import { onAppDataReset } from "../../stores/lifecycle";
import type { SignInOutcome } from "./sign-in";

// OpenCode has no account of its own. It works with the keys of providers, so the person is asked for one of those.

export interface OpenCodeKeyRequest {
  /** The person has given a key, or OpenCode had one already. */
  readonly onContinue: () => void;
  readonly onClose: () => void;
}

const requestStore = createExternalStore<OpenCodeKeyRequest | null>(null);
onAppDataReset(() => requestStore.getSnapshot()?.onClose());

export const openCodeKeyRequest = requestStore.getSnapshot;

/** What the dialog that asks for a key has to answer; null while nobody asks. */
export const useOpenCodeKeyRequest = (): OpenCodeKeyRequest | null => useStore(requestStore);

/** Has the person give OpenCode a key of a provider. */
export function askForOpenCodeKey(): Promise<SignInOutcome> {
  requestStore.getSnapshot()?.onClose();
  return new Promise((resolve) => {
    const answer = (outcome: SignInOutcome) => () => {
      requestStore.set(null);
      resolve(outcome);
    };
    requestStore.set({
      onContinue: answer({ kind: "signedIn", shown: true }),
      onClose: answer({ kind: "cancelled", end: "cancelled" }),
    });
  });
}

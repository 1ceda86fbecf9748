import { joinStops } from "@mivo/shared/stores/join-stops";
import { accountStore } from "./account";
import { settingsStore } from "./records";

/** What decides which AI apps the Runtime offers: who is signed in, whose settings are loaded, and their choice. */
function accountIdentityKey(): string {
  const { account } = accountStore.getSnapshot();
  const settings = settingsStore.getSnapshot();
  return JSON.stringify([
    account?.organization_id ?? null,
    account?.user_id ?? null,
    settings?.organization_id ?? null,
    settings?.user_id ?? null,
    settings?.engines ?? null,
  ]);
}

/** Hears when another person, organization or choice of AI apps is in force. */
export function onAccountIdentityChange(listener: () => void): () => void {
  let known = accountIdentityKey();
  const compare = () => {
    const key = accountIdentityKey();
    if (key === known) return;
    known = key;
    listener();
  };
  return joinStops([accountStore.subscribe(compare), settingsStore.subscribe(compare)]);
}

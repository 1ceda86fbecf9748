import type { EngineId } from "@mivo/shared/records/product-fields";
import { useMemo } from "react";
import { useCurrentAppApi } from "../../stores/connection";
import { currentOwner, useAppScope, useOwnerKey } from "../../stores/owner-key";
import { type AccountCaller, engineSetupOn } from "../apps/account";

/** One AI app of the signed-in account, as long as its page shows it. */
export interface EngineAccount extends AccountCaller {
  readonly engine: EngineId;
  /** The page is still there, for the same person. */
  readonly isCurrent: () => boolean;
}

/** Null where apps don't belong to accounts. */
export function useEngineAccount(engine: EngineId): EngineAccount | null {
  const owner = useOwnerKey();
  const scope = useAppScope();
  const hasAccounts = useCurrentAppApi() && engineSetupOn();
  return useMemo(() => {
    const { client } = owner;
    if (!client || scope === null || !hasAccounts) return null;
    return { client, scope, engine, isCurrent: currentOwner("screen") };
  }, [owner, scope, hasAccounts, engine]);
}

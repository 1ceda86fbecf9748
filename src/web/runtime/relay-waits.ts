import { relayWaits } from "@mivo/shared/runtime/calling/relay-wait";
import { useEffect, useReducer } from "react";
import { useStoreSelector } from "../hooks/use-store";

const latestEnd = (ends: readonly number[]) => (ends.length > 0 ? Math.max(...ends) : null);

/** Seconds until the relay takes calls again, or null while none waits for it. */
export function useRelayWaitSeconds(now: () => number = Date.now): number | null {
  const end = useStoreSelector(relayWaits, latestEnd);
  const [, tick] = useReducer((ticks: number) => ticks + 1, 0);
  useEffect(() => {
    if (end === null) return;
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, [end]);
  return end === null ? null : Math.max(1, Math.ceil((end - now()) / 1000));
}

import type { RoutingReason } from "@mivo/shared/runtime/protocol/harness";
import { useEffect } from "react";
import { getHarnesses } from "../../stores/harnesses";
import { refreshHarnesses } from "./harness-refresher";

const LOOK_AGAIN_MS = 10_000;

/**
 * Has an AI app that keeps somebody from their work looked at until it can work again: the person may repair it or sign
 * in to it elsewhere, and nobody would tell. "" stands for all of them, null for none. Each further `failure` has it
 * looked at once more.
 */
export function useEngineWatch(engine: string | null, failure?: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a failure may tell of something new.
  useEffect(() => {
    if (engine === null) return;
    const look = () => void refreshHarnesses(true, false, engine === "" ? undefined : { check: engine });
    look();
    window.addEventListener("focus", look);
    // To ask all of them takes longer.
    const timer = engine === "" ? undefined : setInterval(() => document.hidden || look(), LOOK_AGAIN_MS);
    return () => {
      clearInterval(timer);
      window.removeEventListener("focus", look);
    };
  }, [engine, failure]);
}

/**
 * The person does not believe that the app is out of quota, and may know better: it tells of its plan only when it is to
 * work, so that it counts as ready until then.
 */
export const doubtUsageLimit = (engine: string): Promise<void> =>
  refreshHarnesses(true, false, { check: engine, forceCapabilities: true });

const MENDABLE: ReadonlySet<string> = new Set<RoutingReason>(["unhealthy", "not_logged_in"]);

/** Looks once more at those of the person's AI apps that could not work, which are not offered. */
export function useLookAtMissingEngines(): void {
  useEffect(() => {
    for (const { id, added, routing_reason } of getHarnesses())
      if (added !== false && MENDABLE.has(routing_reason ?? ""))
        void refreshHarnesses(true, false, { check: id });
  }, []);
}

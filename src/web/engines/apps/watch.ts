import type { RoutingReason } from "@mivo/shared/runtime/protocol/harness";
import { useEffect } from "react";
import { getHarnesses } from "../../stores/harnesses";
import { type RefreshHarnesses, refreshHarnesses } from "./harness-refresher";

const LOOK_AGAIN_MS = 10_000;

/** "" stands for all of them. */
const lookAt = (engine: string, refresh: RefreshHarnesses = refreshHarnesses): Promise<void> =>
  engine === "" ? refresh(true, true) : refresh(true, false, { check: engine });

/** Looks now, and each time that the person comes back to Mivo, until the returned function is called. */
function lookOnReturn(look: () => void): () => void {
  look();
  window.addEventListener("focus", look);
  return () => window.removeEventListener("focus", look);
}

/**
 * Has an AI app, or all for "", looked at while a screen tells how it is: the person may repair it or sign in to it
 * elsewhere, and nobody would tell.
 */
export function useEngineLooks(engine: string, refresh?: RefreshHarnesses): void {
  useEffect(() => lookOnReturn(() => void lookAt(engine, refresh)), [engine, refresh]);
}

/**
 * Has an AI app that keeps somebody from their work looked at until it can work again. "" stands for all of them, null for
 * none. Each further `failure` has it looked at once more.
 */
export function useEngineWatch(engine: string | null, failure?: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a failure may tell of something new.
  useEffect(() => {
    if (engine === null) return;
    const look = () => void lookAt(engine);
    const stop = lookOnReturn(look);
    // To ask all of them takes longer.
    const timer = engine === "" ? undefined : setInterval(() => document.hidden || look(), LOOK_AGAIN_MS);
    return () => {
      clearInterval(timer);
      stop();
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
      if (added !== false && MENDABLE.has(routing_reason ?? "")) void lookAt(id);
  }, []);
}

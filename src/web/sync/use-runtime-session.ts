import { useEffect } from "react";
import { startStartupSpan } from "../telemetry/traces";
import { type CreateViews, startRuntimeSession } from "./session-controller";

/** Keeps the page connected with the Runtime while the calling component is there; anew with each retry. */
export function useRuntimeSession(retries: number, createViews: CreateViews): void {
  useEffect(
    () => startRuntimeSession({ refresh: retries > 0, createViews, startSpan: startStartupSpan }),
    [retries, createViews],
  );
}

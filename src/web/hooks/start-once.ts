import { useEffect, useState } from "react";
import { useStillShown } from "./still-shown";

interface StartOnce {
  /** What went wrong is still so after the first new try. */
  readonly failed: boolean;
  readonly retrying: boolean;
  readonly retry: () => void;
}

/** Tries once by itself to mend an error, for the life of the view; more tries are up to the person. */
export function useStartOnce(error: unknown, action: () => Promise<void>): StartOnce {
  const [state, setState] = useState<"idle" | "running" | "done">("idle");
  const [retrying, setRetrying] = useState(false);
  const isShown = useStillShown();
  const hasError = error !== null && error !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first error alone starts it.
  useEffect(() => {
    if (!hasError || state !== "idle") return;
    setState("running");
    void action().finally(() => isShown.current && setState("done"));
  }, [hasError]);
  return {
    failed: hasError && state === "done",
    retrying,
    retry() {
      setRetrying(true);
      void action().finally(() => isShown.current && setRetrying(false));
    },
  };
}

import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { useMemo, useRef, useState } from "react";
import type { RunCommand } from "../delivery/permission-reply";

interface CommandRetryOffer {
  readonly error: RuntimeErrorData;
  readonly again: () => void;
}

/** The commands that a chat's screen runs, and the one that can be tried again. */
export interface CommandRetry {
  readonly inFlight: boolean;
  readonly retry: CommandRetryOffer | null;
  readonly clear: () => void;
  readonly run: RunCommand;
  /** Tries again, unless the offer was replaced meanwhile. */
  readonly take: (offer: CommandRetryOffer) => void;
}

/** After these the same would be refused again, or might be done twice. */
const FINAL_REFUSALS: ReadonlySet<RuntimeErrorData["code"]> = new Set([
  "delivery_uncertain",
  "forbidden",
  "invalid_params",
  "invalid_state",
  "permission_not_found",
  "session_not_found",
]);

const canBeTriedAgain = ({ code, details }: RuntimeErrorData): boolean =>
  !FINAL_REFUSALS.has(code) ||
  details?.reason === "attachment_destination_unwritable" ||
  details?.reason === "cwd_missing";

export function useCommandRetry(): CommandRetry {
  const [running, setRunning] = useState(0);
  const [retry, setRetry] = useState<CommandRetryOffer | null>(null);
  const offered = useRef<CommandRetryOffer | null>(null);

  const actions = useMemo(() => {
    const offer = (next: CommandRetryOffer | null) => {
      offered.current = next;
      setRetry(next);
    };
    const clear = () => offer(null);
    const run: RunCommand = (start, again) => {
      clear();
      setRunning((count) => count + 1);
      start((result) => {
        setRunning((count) => count - 1);
        if (!result.ok && canBeTriedAgain(result.error)) offer({ error: result.error, again });
      });
    };
    const take = (taken: CommandRetryOffer) => {
      if (offered.current !== taken) return;
      offer(null);
      taken.again();
    };
    return { clear, run, take };
  }, []);

  return useMemo(() => ({ ...actions, inFlight: running > 0, retry }), [actions, running, retry]);
}

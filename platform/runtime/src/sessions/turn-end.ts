import type { NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
import type { TurnEnd } from "../harness/agent";

/** Why a turn is to end early. */
export type TurnStop = "steered" | "cancelled" | "cancelled_by_person";

/** What the person sees of how a turn ended. */
export function endEvents(
  end: TurnEnd,
  harness: string,
  stop: TurnStop | null,
  hasStarted: boolean,
): readonly NormalisedEvent[] {
  if (stop === "steered" && end.type === "stopped") {
    return [{ type: "interrupted", payload: { reason: "interrupt" } }];
  }
  if (stop === "cancelled" || stop === "cancelled_by_person") {
    const origin = stop === "cancelled_by_person" ? { origin: "person" as const } : {};
    return [{ type: "interrupted", payload: { reason: "cancel", ...origin } }];
  }
  switch (end.type) {
    case "done":
      return [{ type: "done", payload: { summary: null } }];
    case "refused":
      return [
        { type: "warning", payload: { message: "The AI app declined to answer", code: "refusal" } },
        { type: "done", payload: { summary: null } },
      ];
    case "stopped":
      return [{ type: "interrupted", payload: { reason: "interrupt" } }];
    case "login_required":
      return [{ type: "login_required", payload: { harness, message: end.message } }];
    case "rate_limited":
      return [{ type: "rate_limited", payload: { harness, message: end.message, resets_at: end.resets_at } }];
    case "failed": {
      const phase = hasStarted ? {} : { phase: "start" as const };
      return [
        {
          type: "error",
          payload: { message: end.message, code: end.code, retryable: true, ...phase },
        } as const,
      ];
    }
  }
}

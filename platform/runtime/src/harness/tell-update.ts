import type { SessionUpdate } from "@agentclientprotocol/sdk";
import { cutSessionTitle } from "@mivo/shared/runtime/protocol/ids";
import {
  CONTEXT_SUMMARIZED,
  CONTEXT_SUMMARIZING,
  TOOLS_UNAVAILABLE,
} from "@mivo/shared/runtime/protocol/warning-codes";
import { RUNTIME_SERVER } from "@mivo/shared/tools/tables";
import type { AgentListener } from "./agent";
import type { MissedServer, ModelRetry } from "./unsettled";

// What an app reports beside its answers and its calls, in this system's words.

/** A shorter wait for the model is over before anybody could read of it. */
const TOLD_WAIT_MS = 1000;

/** How the chat tells that the app makes room in its memory. */
const COMPACTION_CODES: ReadonlyMap<string, string> = new Map([
  ["in_progress", CONTEXT_SUMMARIZING],
  ["completed", CONTEXT_SUMMARIZED],
]);

export function tellUpdate(update: SessionUpdate, listener: AgentListener): void {
  switch (update.sessionUpdate) {
    case "session_info_update": {
      const title = cutSessionTitle(update.title ?? "").trim();
      if (title !== "") listener.event({ type: "session_title", payload: { title } });
      return;
    }
    case "usage_update":
      listener.contextUsage({
        context_tokens: update.used,
        context_window_tokens: update.size,
        cost_usd: update.cost?.currency === "USD" ? update.cost.amount : null,
      });
      return;
    case "notice": {
      const message = [update.title, update.description].filter(Boolean).join(": ");
      listener.event({ type: "warning", payload: { message } });
      return;
    }
    case "compaction_update": {
      const code = COMPACTION_CODES.get(update.status);
      if (code)
        listener.event({ type: "warning", payload: { message: "The conversation is summed up", code } });
    }
  }
}

export function tellMissed(servers: readonly MissedServer[], listener: AgentListener): void {
  const payload = { message: "The AI app could not connect to Mivo's tools", code: TOOLS_UNAVAILABLE };
  for (const server of servers) {
    if (server.name === RUNTIME_SERVER) listener.event({ type: "warning", payload });
    else listener.missed(server);
  }
}

/** `before`: how often the app had asked the model anew in this turn. Gives how often it has by now. */
export function tellRetry(
  { reason, attempt = null, delayMs }: ModelRetry,
  before: number,
  listener: AgentListener,
): number {
  const retries = attempt ?? before + 1;
  if (delayMs === null || delayMs >= TOLD_WAIT_MS) {
    const next_retry_at = delayMs === null ? null : Date.now() + delayMs;
    listener.event({
      type: "retrying",
      payload: { reason, attempt: retries, next_retry_at, provider: null },
    });
  }
  return retries;
}

import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import {
  CONTEXT_SUMMARIZED,
  CONTEXT_SUMMARIZING,
  TOOLS_REOPENED,
  TOOLS_UNAVAILABLE,
} from "@mivo/shared/runtime/protocol/warning-codes";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { type EventLog, logReducer } from "../../stores/event-log";
import type { BannerSpec } from "../../ui/banner-spec";
import { resumeChat } from "../delivery/resume";
import { type LeftOutContext, useLeftOutNotice } from "./left-out";
import type { ChatNotices } from "./order";
import { useUnsupportedDesktopNotice } from "./unsupported-desktop";

const NEUTRAL = { tone: "neutral", icon: "info" } as const;

type WarningEvent = EventOf<"warning">;

/** They come also while the AI app sums up. */
const SUMMARY_QUIET_EVENTS: ReadonlySet<SessionEvent["type"]> = new Set([
  "warning",
  "message_delivery",
  "file_change",
]);

type ContextSummary = "summarizing" | "summarized" | null;

/** Whether the AI app sums the conversation up, or has done so since the person's last message. */
export const contextSummaryState = logReducer<ContextSummary>(null, (state, event) => {
  if (event.type === "warning" && event.payload.code === CONTEXT_SUMMARIZING) return "summarizing";
  if (event.type === "warning" && event.payload.code === CONTEXT_SUMMARIZED) return "summarized";
  if (state === "summarizing") return SUMMARY_QUIET_EVENTS.has(event.type) ? state : null;
  return event.type === "user_message" && event.payload.source !== "notification" ? null : state;
});

function useContextSummaryNotice(events: EventLog, isRunning: boolean): BannerSpec | null {
  const { text } = useI18n();
  const state = contextSummaryState(events);
  if (state === "summarized") return { ...NEUTRAL, title: text("chat.contextSummary.summarized") };
  return state === "summarizing" && isRunning
    ? { ...NEUTRAL, icon: "clock", title: text("chat.contextSummary.summarizing") }
    : null;
}

const TOOLS_CODES: ReadonlySet<string | undefined> = new Set([
  TOOLS_UNAVAILABLE,
  TOOLS_REOPENED,
  "cursor_mcp_policy_blocked",
]);

/** What the session said last of Mivo's own tools. */
const lastToolsWarning = logReducer<WarningEvent | null>(null, (last, event) =>
  event.type === "warning" && TOOLS_CODES.has(event.payload.code) ? event : last,
);

/** Says that the coworker goes without Mivo's tools, with the way to connect them again. */
export function useToolsNotice(
  chatId: string,
  events: EventLog,
  status: Pick<SessionStatus, "state" | "pending"> | null,
): BannerSpec | null {
  const { text } = useI18n();
  const [attempt, setAttempt] = useState<{ readonly warning: WarningEvent; readonly accepted: boolean }>();
  const warning = lastToolsWarning(events);
  if (!warning || !status || !isOpenSessionState(status.state)) return null;
  const { code } = warning.payload;
  if (code === "cursor_mcp_policy_blocked") return { ...NEUTRAL, title: text("chat.mivoTools.cursorPolicy") };
  const tried = attempt?.warning === warning ? attempt : null;
  if (code === TOOLS_REOPENED || tried?.accepted) return null;
  return {
    ...NEUTRAL,
    title: text("chat.mivoTools.unavailable"),
    action: {
      label: text("common.tryAgain"),
      track: "common.tryAgain",
      variant: "primary",
      disabled: status.state !== "done" || Boolean(status.pending?.length) || tried !== null,
      async onClick() {
        setAttempt({ warning, accepted: false });
        const { ok } = await resumeChat(chatId);
        // Only a later warning counts from here on.
        setAttempt((latest) =>
          latest?.warning !== warning ? latest : ok ? { warning, accepted: true } : undefined,
        );
      },
    },
  };
}

interface SessionNoticeInput extends LeftOutContext {
  readonly chatId: string;
  readonly events: EventLog;
}

/** What the coworker has to do without, and what became of the conversation's beginning. */
export function useSessionNotices(input: SessionNoticeInput) {
  const { chatId, events, status } = input;
  return {
    desktop: useUnsupportedDesktopNotice(events),
    tools: useToolsNotice(chatId, events, status),
    leftOut: useLeftOutNotice(chatId, input),
    summary: useContextSummaryNotice(events, isAtWork(status?.state)),
  } satisfies Partial<ChatNotices>;
}

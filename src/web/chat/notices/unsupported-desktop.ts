import { COMPUTER_USE_UNSUPPORTED_DESKTOP } from "@mivo/shared/runtime/computer-use";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { useMemo } from "react";
import { useI18n } from "../../i18n/use-i18n";
import type { EventLog } from "../../stores/event-log";
import type { BannerSpec } from "../../ui/banner-spec";

const isRefusal = (event: SessionEvent): boolean =>
  event.type === "warning" && event.payload.code === COMPUTER_USE_UNSUPPORTED_DESKTOP;

/** Whether the coworker found out about the desktop while they worked on the last message. */
export function metUnsupportedDesktop(events: EventLog): boolean {
  const last = events.findLast((event) => event.type === "user_message" || isRefusal(event));
  return last !== undefined && isRefusal(last);
}

/** Says that coworkers cannot use this computer's screen. */
export function useUnsupportedDesktopNotice(events: EventLog): BannerSpec | null {
  const { text } = useI18n();
  const isUnsupported = useMemo(() => metUnsupportedDesktop(events), [events]);
  return isUnsupported
    ? { tone: "neutral", icon: "info", title: text("chat.computerUse.unsupportedDesktop") }
    : null;
}

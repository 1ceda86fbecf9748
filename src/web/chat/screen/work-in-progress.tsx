import { useMemo } from "react";
import { useOutlasts } from "../../hooks/outlasts";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { workingLabel } from "../../stores/session-status";
import { useReadOnly } from "../../ui/read-only";
import type { WorkInProgress } from "../notices/working-indicator";
import { useOpenChat } from "../open/open-chat";
import { StopButton } from "./stop-button";

/** Most chats are there before anybody could read that they are being loaded. */
const LOADING_SHOWN_AFTER_MS = 300;

/** What the open chat's coworker does just now, with the button that stops it; null while it does nothing. */
export function useWorkInProgress(): WorkInProgress | null {
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  const { source, history, capacity, delivery, commands, writing, ...open } = useOpenChat();
  const { agent, archived } = source;
  const { starting } = delivery;
  const isActive = starting || capacity.full || (open.running && !open.turnFinished);
  const isUpdating = useOutlasts(
    history.loading || (!isReadOnly && !history.ready && history.failed === null),
    LOADING_SHOWN_AFTER_MS,
  );
  const label = isUpdating
    ? text("chat.history.loading")
    : workingLabel(text, agent, delivery.startCue, false, null, open.writesText);
  const { waitsForPerson } = open;
  const stop = useStableCallback(() => {
    writing.resume();
    commands.clear();
    delivery.resumer.stop();
  });
  return useMemo(() => {
    if (isUpdating) return { label, starting: false, action: null };
    if (!isActive || isReadOnly || archived) return null;
    const action = <StopButton agent={agent} onStop={stop} />;
    return { label: waitsForPerson ? null : label, starting, action };
  }, [isUpdating, isActive, isReadOnly, archived, waitsForPerson, starting, label, agent, stop]);
}

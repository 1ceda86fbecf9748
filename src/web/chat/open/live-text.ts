import { useMemo } from "react";
import { useLiveMessageId } from "../../stores/live-text";
import type { StreamedText } from "../transcript/model/model";

/**
 * Which text the session is writing, without its words: the view that shows them reads them by itself. `staged`
 * stands for it in a preview.
 */
export function useLiveText(
  sessionId: string | null,
  running: boolean,
  staged: StreamedText | null = null,
): StreamedText | null {
  const messageId = useLiveMessageId(running && !staged ? sessionId : null);
  return useMemo(() => {
    if (!running || staged) return running ? staged : null;
    return messageId === null || sessionId === null ? null : { messageId, text: "", sessionId };
  }, [running, staged, messageId, sessionId]);
}

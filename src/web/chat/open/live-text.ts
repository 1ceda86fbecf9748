import { useMemo } from "react";
import { useLiveMessageId } from "../../stores/live-text";
import type { StreamedText } from "../transcript/model/model";

/** Which text the session is writing, without its words: the view that shows them reads them by itself. */
export function useLiveText(sessionId: string | null, running: boolean): StreamedText | null {
  const messageId = useLiveMessageId(running ? sessionId : null);
  return useMemo(
    () => (!running || messageId === null || sessionId === null ? null : { messageId, text: "", sessionId }),
    [running, messageId, sessionId],
  );
}

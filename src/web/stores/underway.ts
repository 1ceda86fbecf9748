import type { Attachment } from "@mivo/shared/records/attachment";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { useCallback, useSyncExternalStore } from "react";
import { filesOfMessage } from "./draft";
import { createKeyedStore } from "./keyed-store";
import { onAppDataReset } from "./lifecycle";
import { sendQueues } from "./send-queue";

// A message that left its composer stays in the draft until it has arrived, in front of what the next one will say.

/** One try to start a chat. */
export interface Start {
  readonly text: string;
  readonly files: readonly Attachment[];
}

/**
 * The messages that are on their way out of a draft to start a chat, also while nobody looks: whoever opens the draft
 * again writes the next one.
 */
export const startsUnderway = createKeyedStore<Start>();
onAppDataReset(() => startsUnderway.clear());

/** How many of the draft's files go with the message that is on its way. They are its first ones. */
export function filesUnderway(draftId: string): number {
  const start = startsUnderway.get(draftId);
  if (start) return start.files.length;
  for (const { messages } of sendQueues.getSnapshot().values()) {
    const sent = messages.find(({ pending, message }) => pending && message.draftId === draftId);
    if (sent) return filesOfMessage(sent.message.text);
  }
  return 0;
}

export function useFilesUnderway(draftId: string): number {
  const subscribe = useCallback(
    (listener: () => void) => {
      return joinStops([startsUnderway.subscribeTo(draftId, listener), sendQueues.subscribe(listener)]);
    },
    [draftId],
  );
  return useSyncExternalStore(subscribe, () => filesUnderway(draftId));
}

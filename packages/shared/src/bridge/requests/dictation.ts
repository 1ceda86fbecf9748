import { z } from "zod";
import { DictationSpeechCancellation } from "../../dictation/cancellation";
import {
  DictationRequest,
  DictationSpeechReply,
  DictationSpeechRequest,
  DictationStatus,
  DictationVadRequest,
} from "../../dictation/contract";
import { definePushes, defineRequests } from "./define";

export const dictationRequests = defineRequests({
  dictation: { payload: DictationRequest, reply: DictationStatus },
  /** A recording on its way to text, or one whose frames are scored for speech. */
  dictationSpeech: {
    payload: z.discriminatedUnion("action", [DictationSpeechRequest, DictationVadRequest]),
    reply: DictationSpeechReply,
  },
});

export const dictationPushes = definePushes({
  onDictation: DictationStatus,
  /** The bridge gives the page the recording's id alone. */
  onDictationSpeechCancel: DictationSpeechCancellation,
});

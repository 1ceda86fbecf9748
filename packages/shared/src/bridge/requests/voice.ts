import { z } from "zod";
import {
  VoiceAudioFrameSchema,
  VoiceDownloadReplySchema,
  VoicePlanSchema,
  VoiceReplySchema,
  VoiceRequestSchema,
  VoiceStatusSchema,
} from "../../voice/contract";
import { definePushes, defineRequests } from "./define";

export const voiceRequests = defineRequests({
  /** Each action has a reply of its own. */
  voice: {
    payload: VoiceRequestSchema,
    reply: z.union([
      VoiceStatusSchema,
      VoicePlanSchema.nullable(),
      VoiceDownloadReplySchema,
      VoiceReplySchema,
    ]),
  },
});

export const voicePushes = definePushes({
  /** Every window hears of the voices; sound goes to the page that asked for it. */
  onVoice: z.union([VoiceStatusSchema, VoiceAudioFrameSchema]),
});

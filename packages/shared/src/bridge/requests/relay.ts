import { z } from "zod";
import {
  RelayLoginReplySchema,
  RelayReplaceAnswerSchema,
  RelayReplacementSchema,
  RelayStatusReplySchema,
  RelayVerificationSchema,
} from "../../relay/presence";
import { definePushes, defineRequests } from "./define";

export const relayRequests = defineRequests({
  relayStatus: { reply: RelayStatusReplySchema },
  /** With an answer, goes on with the sign-in that asked whether to replace another computer. */
  relayLogin: { payload: RelayReplaceAnswerSchema.optional(), reply: RelayLoginReplySchema },
  relayLogout: { reply: RelayStatusReplySchema },
});

export const relayPushes = definePushes({
  onRelayVerification: z.union([RelayVerificationSchema, RelayReplacementSchema]),
});

import {
  RelayLoginReplySchema,
  RelayReplaceAnswerSchema,
  RelayStatusReplySchema,
} from "../../relay/presence";
import { defineRequests } from "./define";

export const relayRequests = defineRequests({
  relayStatus: { reply: RelayStatusReplySchema },
  /** With an answer, goes on with the sign-in that asked whether to replace another computer. */
  relayLogin: { payload: RelayReplaceAnswerSchema.optional(), reply: RelayLoginReplySchema },
  relayLogout: { reply: RelayStatusReplySchema },
});

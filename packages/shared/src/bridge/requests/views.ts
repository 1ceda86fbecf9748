import {
  ViewFrameRegisterSchema,
  ViewFrameReplySchema,
  ViewFrameRevokedSchema,
  ViewFrameRevokeSchema,
} from "../view-frames";
import { defineRequests } from "./define";

export const viewRequests = defineRequests({
  registerViewFrame: { payload: ViewFrameRegisterSchema, reply: ViewFrameReplySchema },
  revokeViewFrame: { payload: ViewFrameRevokeSchema, reply: ViewFrameRevokedSchema },
});

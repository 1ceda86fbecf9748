import {
  AppVersionSchema,
  BuildStatusSchema,
  MoveToStableRequestSchema,
  MoveToStableStatusSchema,
  UpdateStatusSchema,
  UpdateStepSchema,
} from "../contract";
import { defineRequests } from "./define";

export const appRequests = defineRequests({
  appVersion: { reply: AppVersionSchema },
  buildStatus: { reply: BuildStatusSchema },
  updateStatus: { reply: UpdateStatusSchema },
  installUpdate: { payload: UpdateStepSchema, reply: UpdateStatusSchema },
  moveToStable: { payload: MoveToStableRequestSchema, reply: MoveToStableStatusSchema },
});

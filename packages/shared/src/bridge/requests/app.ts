import {
  AppVersionSchema,
  BuildStatusSchema,
  MoveToStableRequestSchema,
  MoveToStableStatusSchema,
  UpdateStatusSchema,
  UpdateStepSchema,
} from "../contract";
import { definePushes, defineRequests, NO_REPLY } from "./define";

export const appRequests = defineRequests({
  appVersion: { reply: AppVersionSchema },
  /** The answer to "onSaveDrafts". */
  draftsSaved: { reply: NO_REPLY },
  buildStatus: { reply: BuildStatusSchema },
  updateStatus: { reply: UpdateStatusSchema },
  installUpdate: { payload: UpdateStepSchema, reply: UpdateStatusSchema },
  moveToStable: { payload: MoveToStableRequestSchema, reply: MoveToStableStatusSchema },
});

export const appPushes = definePushes({ onUpdateReady: UpdateStatusSchema });

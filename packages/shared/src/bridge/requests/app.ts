import { z } from "zod";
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
  /** The answer to "onSaveDrafts": whether all that the person wrote is stored. */
  draftsSaved: { payload: z.boolean(), reply: NO_REPLY },
  /** What the Runtime has not taken outlives Mivo; null forgets it. Tells whether that is so on the disk. */
  keepDrafts: {
    payload: z.strictObject({ owner: z.string(), drafts: z.string().nullable() }),
    reply: z.boolean(),
  },
  keptDrafts: { payload: z.strictObject({ owner: z.string() }), reply: z.string().nullable() },
  /** Asks the person, where drafts could be stored nowhere. */
  mayLoseDrafts: { reply: z.boolean() },
  buildStatus: { reply: BuildStatusSchema },
  updateStatus: { reply: UpdateStatusSchema },
  installUpdate: { payload: UpdateStepSchema, reply: UpdateStatusSchema },
  moveToStable: { payload: MoveToStableRequestSchema, reply: MoveToStableStatusSchema },
});

export const appPushes = definePushes({ onUpdateReady: UpdateStatusSchema });

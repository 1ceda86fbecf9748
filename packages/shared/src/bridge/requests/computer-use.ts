import { z } from "zod";
import { SessionIdSchema } from "../../runtime/protocol/ids";
import {
  ComputerUsePermissionStateSchema,
  ComputerUseRequestSchema,
  MacPermissionsRequestSchema,
  MacPermissionsStatusSchema,
  RememberedBrowsersSchema,
} from "../computer-use";
import { definePushes, defineRequests } from "./define";

export const ComputerUseDoneSchema = z.strictObject({ ok: z.literal(true) });

export const computerUseRequests = defineRequests({
  /** Each action has a reply of its own. */
  computerUse: {
    payload: ComputerUseRequestSchema,
    reply: z.union([
      z.boolean(),
      SessionIdSchema.nullable(),
      RememberedBrowsersSchema,
      ComputerUsePermissionStateSchema,
      ComputerUseDoneSchema,
    ]),
  },
  macPermissions: {
    payload: MacPermissionsRequestSchema,
    /** The status to whoever asks for it; otherwise whether the request was carried out. */
    reply: z.union([MacPermissionsStatusSchema, z.boolean()]),
  },
});

export const computerUsePushes = definePushes({
  /** The page has to ask anew for which chat the notice is. */
  onComputerUseNotice: z.undefined(),
});

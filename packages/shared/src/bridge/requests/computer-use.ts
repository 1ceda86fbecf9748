import { z } from "zod";
import { MacPermissionsRequestSchema, MacPermissionsStatusSchema } from "../computer-use";
import { defineRequests } from "./define";

export const computerUseRequests = defineRequests({
  macPermissions: {
    payload: MacPermissionsRequestSchema,
    /** The status to whoever asks for it; otherwise whether the request was carried out. */
    reply: z.union([MacPermissionsStatusSchema, z.boolean()]),
  },
});

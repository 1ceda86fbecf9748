import { z } from "zod";

const Stamp = z.number().nullable();

/** When the main process last forwarded a suspend and a resume (milliseconds since the epoch). */
export const PowerStampsSchema = z.object({ suspend: Stamp, resume: Stamp });
export type PowerStamps = z.infer<typeof PowerStampsSchema>;

export const PowerEventSchema = z.enum(["suspend", "resume"]);
export type PowerEvent = z.infer<typeof PowerEventSchema>;

import { z } from "zod";

/** What a problem report would say about this installation. */
export const ReportInfoSchema = z.strictObject({
  appVersion: z.string().max(64),
  runtimeVersion: z.string().max(64),
  os: z.string().max(32),
  beta: z.boolean(),
  /** The address that an answer would go to. */
  sender: z.email().max(254).nullable(),
  /** Errors in the application's log. */
  recentErrors: z.int().nonnegative(),
  /** No report can be sent from this computer. */
  isOff: z.boolean(),
});
export type ReportInfo = z.infer<typeof ReportInfoSchema>;

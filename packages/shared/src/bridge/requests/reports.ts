import { z } from "zod";
import { HealthSnapshotSchema } from "../../report/health";
import { TelemetryRequestSchema, TelemetryResultSchema } from "../../report/telemetry";
import { ReportInfoSchema } from "../report-info";
import { defineRequests, NO_REPLY } from "./define";

export const reportRequests = defineRequests({
  telemetry: { payload: TelemetryRequestSchema, reply: TelemetryResultSchema },
  /** An error as the page's crash-report client describes it. */
  crashEvent: { payload: z.unknown(), reply: NO_REPLY },
  reportInfo: { reply: ReportInfoSchema },
  /** A picture of the window in base64. */
  reportScreenshot: { reply: z.string().max(2_000_000).nullable() },
  reportDiscard: { reply: NO_REPLY },
  healthSnapshot: { reply: HealthSnapshotSchema.nullable() },
});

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
  reportScreenshot: { reply: z.unknown() },
  reportDiscard: { reply: NO_REPLY },
  healthSnapshot: { reply: HealthSnapshotSchema.nullable() },
});

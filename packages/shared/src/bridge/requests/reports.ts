import { z } from "zod";
import { HealthSnapshotSchema } from "../../report/health";
import {
  FeedbackRequestSchema,
  ReportContentsSchema,
  TelemetryRequestSchema,
  TelemetryResultSchema,
} from "../../report/telemetry";
import { ReportInfoSchema } from "../report-info";
import { defineRequests, NO_REPLY } from "./define";

export const reportRequests = defineRequests({
  telemetry: { payload: TelemetryRequestSchema, reply: TelemetryResultSchema },
  /** An error as the page's crash-report client describes it. */
  crashEvent: { payload: z.unknown(), reply: NO_REPLY },
  reportInfo: { reply: ReportInfoSchema },
  /** A picture of the window in base64. */
  reportScreenshot: { reply: z.string().max(2_000_000).nullable() },
  /** All that a person's own report would carry, as it would leave; null when none may leave. */
  reportContents: { payload: FeedbackRequestSchema, reply: ReportContentsSchema.nullable() },
  /** The person gave their report up: nothing of it leaves any more. */
  reportDiscard: { reply: NO_REPLY },
  healthSnapshot: { reply: HealthSnapshotSchema.nullable() },
});

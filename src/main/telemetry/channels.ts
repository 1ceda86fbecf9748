import {
  CRASH_EVENT_CHANNEL,
  HEALTH_SNAPSHOT_CHANNEL,
  REPORT_DISCARD_CHANNEL,
  REPORT_INFO_CHANNEL,
  REPORT_SCREENSHOT_CHANNEL,
  TELEMETRY_CHANNEL,
} from "@mivo/shared/bridge/channels";
import { isErrorReport } from "@mivo/shared/report/error-reports";
import { HealthSnapshotSchema } from "@mivo/shared/report/health";
import { z } from "zod";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { Telemetry } from "./facade";
import { type DesktopHealthSnapshot, SNAPSHOT_MS, settleWithin } from "./health";

/** What the page may ask of diagnostics. Its errors come as events of its crash-report client, never as requests. */
export function registerTelemetryIpc(channels: HostChannels, telemetry: Telemetry): void {
  registerChannel(channels, TELEMETRY_CHANNEL, {
    payload: z.unknown(),
    handle: (request) =>
      isErrorReport(request) ? { ok: false, error: "invalid" } : telemetry.handle(request),
  });
  registerChannel(channels, CRASH_EVENT_CHANNEL, {
    payload: z.unknown(),
    handle: (event) => telemetry.capturePageEvent(event),
  });
  registerChannel(channels, REPORT_INFO_CHANNEL, { handle: () => telemetry.reportInfo() });
  registerChannel(channels, REPORT_SCREENSHOT_CHANNEL, { handle: () => telemetry.reportPreview() });
  registerChannel(channels, REPORT_DISCARD_CHANNEL, {
    handle() {
      telemetry.reportDiscard();
      return null;
    },
  });
}

/** Whoever looks at the health page sees how things are now. */
export function registerHealthIpc(
  channels: HostChannels,
  { gather }: Pick<DesktopHealthSnapshot, "gather">,
): void {
  registerChannel(channels, HEALTH_SNAPSHOT_CHANNEL, {
    async handle() {
      const snapshot = await settleWithin(gather(true), null, SNAPSHOT_MS + 1000);
      return HealthSnapshotSchema.nullable().catch(null).parse(snapshot);
    },
  });
}

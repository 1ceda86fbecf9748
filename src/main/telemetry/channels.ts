import { reportRequests } from "@mivo/shared/bridge/requests/reports";
import { isErrorReport } from "@mivo/shared/report/error-reports";
import { HealthSnapshotSchema } from "@mivo/shared/report/health";
import { z } from "zod";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import type { Telemetry } from "./facade";
import { type DesktopHealthSnapshot, SNAPSHOT_MS, settleWithin } from "./health";

/** What the page may ask of diagnostics. Its errors come as events of its crash-report client, never as requests. */
export function registerTelemetryIpc(channels: HostChannels, telemetry: Telemetry): void {
  registerChannel(channels, reportRequests.telemetry, {
    payload: z.unknown(),
    handle: (request) =>
      isErrorReport(request) ? ({ ok: false, error: "invalid" } as const) : telemetry.handle(request),
  });
  registerChannel(channels, reportRequests.crashEvent, {
    payload: z.unknown(),
    handle: (event) => telemetry.capturePageEvent(event),
  });
  registerChannel(channels, reportRequests.reportInfo, { handle: () => telemetry.reportInfo() });
  registerChannel(channels, reportRequests.reportScreenshot, { handle: () => telemetry.reportPreview() });
  registerChannel(channels, reportRequests.reportContents, {
    handle: (request) => telemetry.reportContents(request),
  });
  registerChannel(channels, reportRequests.reportDiscard, {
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
  registerChannel(channels, reportRequests.healthSnapshot, {
    async handle() {
      const snapshot = await settleWithin(gather(true), null, SNAPSHOT_MS + 1000);
      return HealthSnapshotSchema.nullable().catch(null).parse(snapshot);
    },
  });
}

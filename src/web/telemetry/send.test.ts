import { activityBreadcrumbs, recordActivity } from "@mivo/shared/report/activity";
import { recordLimitFileRebuilt, runtimeBreadcrumbs } from "@mivo/shared/report/refusals";
import type { TelemetryRequest } from "@mivo/shared/report/telemetry";
import { expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { sendTelemetry } from "./send";

const context = { locale: "en", zoom: 1, screen: "settings" } as const;
const log: TelemetryRequest = { type: "log", message: "line" };
const crash: TelemetryRequest = { type: "crash", kind: "render" };

it("says what went wrong and never fails", async () => {
  const answering = (reply: unknown) => ({ telemetry: async () => reply });
  const broken = { telemetry: () => Promise.reject(new Error("gone")) };
  testPage();
  expect(await sendTelemetry(log)).toEqual({ ok: false, error: "unavailable" });
  expect(await sendTelemetry(crash)).toEqual({ ok: false, error: "unavailable" });
  vi.unstubAllGlobals();
  expect(await sendTelemetry({ ...log, message: "" }, broken)).toEqual({ ok: false, error: "invalid" });
  expect(await sendTelemetry(log, broken)).toEqual({ ok: false, error: "failed" });
  expect(await sendTelemetry(log, answering({ ok: true, tracing_until: 0 }))).toEqual({
    ok: false,
    error: "failed",
  });
  expect(await sendTelemetry(log, answering({ ok: true }))).toEqual({ ok: true });
});

it("adds what led up to a request, and starts afresh once a problem report has arrived", async () => {
  const sent: unknown[] = [];
  const visit = () =>
    recordActivity({ timestamp: Date.now() / 1000, category: "navigation", data: { screen: "settings" } });
  const bridge = {
    telemetry: async (request: unknown) => {
      sent.push(request);
      visit();
      return { ok: true };
    },
  };
  await sendTelemetry({ type: "page", context }, bridge);
  expect(sent.pop()).toEqual({ type: "page", context, activity: [] });

  recordLimitFileRebuilt();
  const activity = activityBreadcrumbs();
  await sendTelemetry({ type: "feedback", description: "It broke" }, bridge);
  expect(sent.pop()).toEqual({ type: "feedback", description: "It broke", activity });
  expect(runtimeBreadcrumbs()).toEqual([]);
  // What happened while the report was on its way stays for the next one.
  expect(activityBreadcrumbs()).toHaveLength(1);
});

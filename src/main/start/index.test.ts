import { REQUEST_CHANNELS, type RequestChannel } from "@mivo/shared/bridge/channels";
import { expect, it } from "vitest";
import type { DesktopHost, WindowOptions } from "../host";
import { startDesktop } from ".";

/** Request channels whose handler is yet to be built. The page's call fails until then. */
const NOT_THERE_YET: readonly RequestChannel[] = [
  "mivo:account",
  "mivo:allow-yolo",
  "mivo:badge",
  "mivo:build-status",
  "mivo:computer-use",
  "mivo:connection",
  "mivo:connection-progress",
  "mivo:connector-clipboard",
  "mivo:dictation",
  "mivo:dictation-speech",
  "mivo:documents-folder",
  "mivo:engine-install",
  "mivo:engine-login",
  "mivo:engine-status",
  "mivo:health-snapshot",
  "mivo:inspect-folder",
  "mivo:mac-permissions",
  "mivo:marketplace",
  "mivo:marketplace-export",
  "mivo:move-to-stable",
  "mivo:network-folder",
  "mivo:notify",
  "mivo:open-code-terminal",
  "mivo:open-folder",
  "mivo:open-local-path",
  "mivo:pick-documents",
  "mivo:pick-folder",
  "mivo:power-stamps",
  "mivo:project-secrets",
  "mivo:reconnect",
  "mivo:relay-login",
  "mivo:relay-logout",
  "mivo:relay-status",
  "mivo:report-discard",
  "mivo:report-info",
  "mivo:report-screenshot",
  "mivo:set-login-item",
  "mivo:telemetry",
  "mivo:update-install",
  "mivo:update-status",
  "mivo:view-frame-register",
  "mivo:view-frame-revoke",
  "mivo:voice",
  "mivo:window-control",
  "mivo:window-rail",
];

it("serves every request channel once and opens the page in a window", async () => {
  const steps: string[] = [];
  const served: string[] = [];
  const opened: WindowOptions[] = [];
  const host = {
    app: {
      argv: ["host", "/mivo"],
      appPath: "/mivo",
      packaged: false,
      version: "1.2.3",
      whenReady: async () => void steps.push("ready"),
    },
    scheme: {
      registerPrivileged: () => steps.push("scheme known"),
      handle: () => steps.push("page served"),
    },
    channels: { handle: (channel: string) => served.push(channel) },
    network: { fetch },
    windows: {
      open: (options: WindowOptions) => {
        opened.push(options);
        return {
          page: { load: async (url: string) => void steps.push(url) },
          show: () => steps.push("shown"),
        };
      },
    },
  };
  await startDesktop(host as unknown as DesktopHost);

  expect(steps).toEqual(["scheme known", "ready", "page served", "mivo://app/", "shown"]);
  expect(opened).toMatchObject([{ title: "Mivo", bridgeScript: "/mivo/dist/main/bridge.cjs" }]);
  expect([...served, ...NOT_THERE_YET].sort()).toEqual([...REQUEST_CHANNELS].sort());
});

/*
 * Answers a page's questions about macOS permissions and calls the system functions behind some of
 * them. A request from the channel is sorted by its action: status gathers three sources into one
 * answer, while the others open a settings pane, ask for a permission, look again or restart. What
 * concerns the computer goes through the optional driver part and falls away without it. The
 * native calls run in the background and come back as promises.
 */
import { join } from "node:path";
import type { ComputerUsePermissionState, MacPermissionsStatus } from "@mivo/shared/bridge/computer-use";
import { computerUseRequests } from "@mivo/shared/bridge/requests/computer-use";
import type { MacPermission } from "@mivo/shared/records/product-fields";
import { registerChannel } from "../app/request-channel";
import type { HostChannels, HostPreferences } from "../host";
import { reportMainError } from "../process/errors";
import { hasMicrophoneAccess } from "../window/microphone";
import type { NativeFunction, NativeInterface } from "./native-interface";

type ComputerPermission = Extract<MacPermission, "accessibility" | "screenRecording">;

/**
 * Each value is the part after "x-apple.systempreferences:" in the address that the settings
 * action opens.
 */
export const MAC_SETTINGS_PANES: Readonly<Record<MacPermission, string>> = {
  notifications: "com.apple.Notifications-Settings.extension",
  accessibility: "com.apple.preference.security?Privacy_Accessibility",
  screenRecording: "com.apple.preference.security?Privacy_ScreenCapture",
  microphone: "com.apple.preference.security?Privacy_Microphone",
};

interface MacPermissionsOptions {
  readonly channels: HostChannels;
  readonly preferences: Pick<HostPreferences, "mediaAccess" | "askForMediaAccess">;
  readonly readNotifications: () => Promise<MacPermissionsStatus["notifications"]>;
  readonly requestNotifications: () => Promise<boolean>;
  readonly openSettings: (address: string) => Promise<void>;
  /** Only where there is a driver. */
  readonly computer?:
    | {
        readonly permissions: () => Promise<ComputerUsePermissionState>;
        readonly request: (permission: ComputerPermission) => Promise<void>;
        readonly review: () => Promise<void>;
      }
    | undefined;
  readonly restart: () => void;
}

/** Serves what the page shows and asks of the permissions that macOS gives. */
export function registerMacPermissionsIpc(options: MacPermissionsOptions): void {
  const { preferences, computer } = options;

  async function status(): Promise<MacPermissionsStatus> {
    // Both are asked at once and each catches its own failure, so one broken source does not cost
    // the page the other's answer. A failed driver ends up as null for computer, failed
    // notifications as "unknown".
    const [known, notifications] = await Promise.all([
      computer?.permissions().catch((error) => reportMainError(error, { site: "main.mac-permissions" })),
      options.readNotifications().catch((error) => {
        reportMainError(error, { site: "main.notification-permission" });
        return "unknown" as const;
      }),
    ]);
    // Takes kind off, as the page gets the bare flags: from kind "macos" with accessibility true
    // and screenRecording false, the two flags and restart remain. Any other kind leads to null.
    const { kind, ...permissions } = known?.kind === "macos" ? known : { kind: null };
    return {
      notifications,
      microphone: preferences.mediaAccess("microphone"),
      computer: kind ? (permissions as MacPermissionsStatus["computer"]) : null,
    };
  }

  // True means that the person was asked, not that the permission was given; just for
  // notifications does the answer come from the request itself.
  async function request(permission: MacPermission): Promise<boolean> {
    if (permission === "notifications") return options.requestNotifications();
    if (permission === "microphone") {
      await hasMicrophoneAccess("darwin", preferences);
      return true;
    }
    if (!computer) return false;
    await computer.request(permission);
    return true;
  }

  registerChannel(options.channels, computerUseRequests.macPermissions, {
    async handle(asked) {
      switch (asked.action) {
        case "status":
          return status();
        case "settings":
          await options.openSettings(`x-apple.systempreferences:${MAC_SETTINGS_PANES[asked.permission]}`);
          return true;
        case "request":
          return request(asked.permission);
        case "review":
          await computer?.review();
          return true;
        case "restart": {
          // Read again at this moment, so that the application restarts only if the driver still
          // reports the need.
          const known = await computer?.permissions();
          if (known?.kind === "macos" && known.restart) options.restart();
          return true;
        }
      }
    },
  });
}

/** Away from this thread: the system may take its time. */
const inBackground = (run: NativeFunction): Promise<unknown> =>
  new Promise((resolve, reject) => {
    // The callback goes last, after the arguments of the native function, of which there are none
    // here.
    run.async((error: unknown, result: unknown) => {
      if (!error) resolve(result);
      else reject(error instanceof Error ? error : new Error("Native permission call failed"));
    });
  });

/**
 * Looks the number up by position: 1 gives "denied", 3 gives "granted". A number past 4, or a
 * value that is no number, finds nothing and becomes "unknown".
 */
export const notificationStatus = (value: unknown): MacPermissionsStatus["notifications"] =>
  (["not-determined", "denied", "granted", "granted", "granted"] as const)[Number(value)] ?? "unknown";

/** The permissions for which macOS has no other way than its own libraries. */
export function loadMacPermissions(resourceFolder: string, native: () => NativeInterface) {
  const library = () => native().load(join(resourceFolder, "mac-permissions/notifications.dylib"));
  let notifications: ReturnType<typeof library> | undefined;
  const call = async (name: string) => {
    // Kept after the first load that succeeds; if loading throws, the variable stays empty and the
    // next call tries again.
    notifications ??= library();
    return inBackground(notifications.func(`int ${name}()`));
  };
  return {
    readNotifications: async () => notificationStatus(await call("mivo_notification_status")),
    // The library reports success as 0, so any other number counts as not granted.
    requestNotifications: async () => (await call("mivo_request_notification_permission")) === 0,
    // The system's answer is dropped; whoever needs the outcome has to read the permissions again.
    async requestScreenRecording(): Promise<void> {
      const graphics = native().load("/System/Library/Frameworks/CoreGraphics.framework/CoreGraphics");
      await inBackground(graphics.func("bool CGRequestScreenCaptureAccess()"));
    },
  };
}

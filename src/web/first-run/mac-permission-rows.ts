/*
 * Turns what macOS reports about its permissions into what a row of the list shows. The table
 * gives the fixed parts of the rows, a raw status becomes one of six states, and a state together
 * with whether the person was asked before becomes a label, an icon and the buttons to offer.
 * These are plain functions without state, so the component can call them on each render.
 */
import type { MacPermissionsStatus } from "@mivo/shared/bridge/computer-use";
import type { MacPermission } from "@mivo/shared/records/product-fields";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { IconName } from "../ui/icons";

interface MacPermissionRow {
  readonly permission: MacPermission;
  readonly icon: IconName;
  readonly label: MessageKey;
  readonly detail: MessageKey;
}

/**
 * The rows appear on the page in this order.
 */
export const MAC_PERMISSION_ROWS: readonly MacPermissionRow[] = [
  {
    permission: "notifications",
    icon: "bell",
    label: "settings.notifications.title",
    detail: "firstRun.permissions.notifications",
  },
  {
    permission: "microphone",
    icon: "mic",
    label: "firstRun.permissions.microphoneLabel",
    detail: "firstRun.permissions.microphone",
  },
  {
    permission: "accessibility",
    icon: "keyboard",
    label: "settings.browsers.computer.accessibility",
    detail: "firstRun.permissions.accessibility",
  },
  {
    permission: "screenRecording",
    icon: "monitor",
    label: "settings.browsers.computer.screenRecording",
    detail: "firstRun.permissions.screenRecording",
  },
];

type MacPermissionState =
  | "checking"
  | "unavailable"
  | "granted"
  | "not-determined"
  | "denied"
  /** The system does not tell whether it was denied or never asked for. */
  | "missing";

/** `status` is undefined while it is being read, and null where it cannot be. */
export function macPermissionState(
  permission: MacPermission,
  status: MacPermissionsStatus | null | undefined,
): MacPermissionState {
  // Undefined and null mean different things here, so both are compared strictly.
  if (status === undefined) return "checking";
  if (status === null) return "unavailable";
  // These two come as booleans under `computer`, which may be absent. A `false` there becomes
  // `missing`, not `denied`.
  if (permission === "accessibility" || permission === "screenRecording") {
    if (!status.computer) return "unavailable";
    return status.computer[permission] ? "granted" : "missing";
  }
  const state = status[permission];
  if (state === "unknown") return "unavailable";
  // A restricted permission is treated like a denied one: no request, only the way to the
  // settings. The other values pass through unchanged.
  return state === "restricted" ? "denied" : state;
}

/** The computer tells of these only when it is asked again. */
export const isGrantedOutside = (permission: MacPermission): boolean =>
  permission === "accessibility" || permission === "screenRecording";

/**
 * The last three look alike to the person; they differ only in the buttons that
 * `macPermissionOffer` adds.
 */
const MARKS = {
  checking: { label: "firstRun.permissions.checking", icon: null },
  unavailable: { label: "firstRun.permissions.unavailable", icon: null },
  granted: { label: "settings.browsers.computer.allowed", icon: "check" },
  "not-determined": { label: "settings.browsers.computer.notAllowed", icon: "x" },
  denied: { label: "settings.browsers.computer.notAllowed", icon: "x" },
  missing: { label: "settings.browsers.computer.notAllowed", icon: "x" },
} as const;

/** What a row says and offers. */
export function macPermissionOffer(state: MacPermissionState, attempted: boolean) {
  // For example, `missing` and not yet attempted gives the request button alone; once attempted,
  // it gives "try again" and the settings. `denied` gives the settings alone, and `granted` gives
  // no button.
  const canRequest = state === "not-determined" || state === "missing";
  const request: MessageKey = attempted ? "common.tryAgain" : "firstRun.permissions.request";
  return {
    ...MARKS[state],
    request: canRequest ? request : null,
    showsSettings: state === "denied" || (state === "missing" && attempted),
  };
}

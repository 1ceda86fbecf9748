import { z } from "zod";
import { ENDPOINTS } from "./endpoints";

// What the main process tells the page about the Runtime, the window and the application itself. All
// objects here are plain: a field that this build does not know is dropped, so either half may be newer.

/** Further addresses that a browser build of the page may connect to; none on the desktop. */
export const EXTRA_CONNECTION_URLS: Set<string> = new Set();

const LOCAL_RUNTIME_URL = /^http:\/\/127\.0\.0\.1:\d+$/;

const isConnectionUrl = (url: string): boolean =>
  LOCAL_RUNTIME_URL.test(url) || url === ENDPOINTS.relayMcp || EXTRA_CONNECTION_URLS.has(url);

export const ConnectionSchema = z.object({
  url: z.string().refine(isConnectionUrl),
  token: z.string().min(1),
  /** The computer whose Runtime a relay connection reaches. */
  computer: z.object({ id: z.string(), name: z.string() }).optional(),
});
export type Connection = z.infer<typeof ConnectionSchema>;

export const FailureSchema = z.object({
  error: z.string().min(1),
  code: z.literal("credential_store_denied").optional(),
});

export const ExhaustedSchema = z.object({
  error: z.string().min(1),
  code: z.literal("out_of_resources"),
  resource: z.enum(["disk", "memory"]),
});

export const ConnectionResultSchema = z.union([ConnectionSchema, ExhaustedSchema, FailureSchema]);
export type ConnectionResult = z.infer<typeof ConnectionResultSchema>;

export const ConnectionProgressSchema = z.enum(["starting", "waiting_for_credentials"]);
export type ConnectionProgress = z.infer<typeof ConnectionProgressSchema>;

export const MenuCommandSchema = z.enum([
  "newChat",
  "newProject",
  "toggleSidebar",
  "settings",
  "help",
  "reportProblem",
  "sendFeedback",
  "about",
]);
export type MenuCommand = z.infer<typeof MenuCommandSchema>;

/** "maximise" restores a maximised window. */
export const WindowCommandSchema = z.enum(["minimise", "maximise", "close"]);
export type WindowCommand = z.infer<typeof WindowCommandSchema>;

/** Whether the page shows its narrow rail; the macOS window buttons move with it. */
export const RailSchema = z.object({ rail: z.boolean() });

export const WindowStateSchema = z.object({
  maximised: z.boolean(),
  fullScreen: z.boolean().default(false),
  zoom: z.number().positive().default(1),
  naturalScrolling: z.boolean().default(true),
});
export type WindowState = z.infer<typeof WindowStateSchema>;

/** "stale" when the main process was built from other sources than the page. */
export const BuildStatusSchema = z.enum(["current", "stale"]).optional();
export type BuildStatus = z.infer<typeof BuildStatusSchema>;

export const AppVersionSchema = z.string().regex(/^\d+\.\d+\.\d+(?:[-+][a-zA-Z0-9.+-]+)?$/);

/** The step that the page asks of the updater; none lets the updater go on by itself. */
export const UpdateStepSchema = z.enum(["check", "download", "install", "install-deb"]).optional();
export type UpdateStep = z.infer<typeof UpdateStepSchema>;

const DOWNLOAD_PREFIX = `https://${ENDPOINTS.downloadHost}/`;
const DOWNLOAD_PATH = /^(?:(?:alpha|beta)\/)?Mivo-(?:win-x64\.exe|linux-x64\.(?:deb|AppImage))$/;

const isDownloadUrl = (url: string): boolean =>
  url.startsWith(DOWNLOAD_PREFIX) && DOWNLOAD_PATH.test(url.slice(DOWNLOAD_PREFIX.length));

export const UpdateStatusSchema = z.discriminatedUnion("state", [
  z.object({ state: z.literal("none") }),
  z.object({ state: z.literal("disabled") }),
  z.object({ state: z.literal("checking") }),
  z.object({ state: z.literal("current"), version: AppVersionSchema }),
  z.object({ state: z.literal("available"), version: AppVersionSchema }),
  z.object({ state: z.literal("downloading"), version: AppVersionSchema }),
  z.object({ state: z.literal("ready") }),
  z.object({ state: z.literal("installed") }),
  z.object({
    state: z.literal("manual"),
    path: z.string().min(1),
    /** Installs the package when the person types it, and nothing that somebody else has put in its place. */
    command: z.string().min(1),
    canInstall: z.literal(true).optional(),
    attempt: z.enum(["installing", "failed"]).optional(),
  }),
  z.object({
    state: z.literal("failed"),
    stage: z.enum(["check", "download", "install"]),
    failureId: z.int(),
    /** The main process reported the failure already. */
    reported: z.boolean().optional(),
    /** "foreign": it does not come from the makers. */
    cause: z.enum(["blocked", "missing", "disk", "foreign", "other"]).optional(),
    downloadUrl: z.string().refine(isDownloadUrl).optional(),
  }),
]);
export type UpdateStatus = z.infer<typeof UpdateStatusSchema>;

export const MoveToStableRequestSchema = z.object({ stage: z.enum(["check", "run"]) });

export const MoveToStableStatusSchema = z.object({
  status: z.enum(["ready", "not-installed", "open-once", "newer-format", "not-available"]),
});
export type MoveToStableStatus = z.infer<typeof MoveToStableStatusSchema>;

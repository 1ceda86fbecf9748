import { z } from "zod";
import { PhoneDictationFailureSchema } from "../dictation/failure";
import { TableSchema } from "../records/tables";
import { createExternalStore } from "../stores/external-store";
import type { UsageKind } from "../usage/contract";
import {
  BreadcrumbTimeSchema,
  BrowserCopyActivitySchema,
  breadcrumbTime,
  type CallFailureData,
  CallFailureDataSchema,
  ChatViewsActivitySchema,
  type DictationActivity,
  DictationActivitySchema,
  DictationFeedFailureSchema,
  DictationSignalSchema,
  type LocalPathActivity,
  LocalPathActivitySchema,
  RuntimeActivitySchema,
  ScreenNameSchema,
  SignInActivitySchema,
  StartFailureActivitySchema,
  StreamStateSchema,
  SyncActivitySchema,
  type UiActivity,
  UiActivitySchema,
  type UpdateInstallActivity,
  UpdateInstallActivitySchema,
} from "./breadcrumbs";

/** The most breadcrumbs of the trail, and of the `activity` of any request. */
export const ACTIVITY_LIMIT = 100;
export const ACTIVITY_WINDOW_MS = 3_600_000;

const breadcrumb = <const Category extends string, Data extends z.ZodType>(category: Category, data: Data) =>
  z.strictObject({ timestamp: BreadcrumbTimeSchema, category: z.literal(category), data });

/** One thing that the person or the application did. */
export const ActivityBreadcrumbSchema = z.discriminatedUnion("category", [
  breadcrumb("call", CallFailureDataSchema),
  breadcrumb("update.install", UpdateInstallActivitySchema),
  breadcrumb("chat.localPath", LocalPathActivitySchema),
  breadcrumb("chat.views", ChatViewsActivitySchema),
  breadcrumb("navigation", z.strictObject({ screen: ScreenNameSchema })),
  breadcrumb("ui", UiActivitySchema),
  breadcrumb("runtime", RuntimeActivitySchema),
  breadcrumb("engines.signIn", SignInActivitySchema),
  breadcrumb(
    "engines.signInReply",
    z.strictObject({ stage: z.enum(["submitted", "ipc_accepted", "ipc_rejected"]) }),
  ),
  breadcrumb("connection", z.strictObject({ state: z.enum(["connect", "disconnect", "reconnect"]) })),
  breadcrumb("runtime.sync", SyncActivitySchema),
  breadcrumb("runtime.stream", z.strictObject({ stream_state: StreamStateSchema })),
  breadcrumb("browser.local-copy", BrowserCopyActivitySchema),
  breadcrumb("failure", StartFailureActivitySchema),
  breadcrumb("dictation", DictationActivitySchema),
]);
export type ActivityBreadcrumb = z.infer<typeof ActivityBreadcrumbSchema>;
export type DictationBreadcrumb = Extract<ActivityBreadcrumb, { category: "dictation" }>;

/** The `activity` of a request. */
export const ActivityListSchema = z.array(ActivityBreadcrumbSchema).max(ACTIVITY_LIMIT);

/** The breadcrumb of a dictation that could not take more sound, as its own report carries it. */
export const DictationFeedBreadcrumbSchema = breadcrumb("dictation", DictationFeedFailureSchema);

/** What failed in a call or a dictation, as a problem report carries it: without a time. */
export const VoiceFailureSchema = z.discriminatedUnion("category", [
  z.strictObject({ category: z.literal("call"), data: CallFailureDataSchema }),
  PhoneDictationFailureSchema,
]);
export type VoiceFailure = z.infer<typeof VoiceFailureSchema>;

/** The trail of this half, oldest first. */
const trail = createExternalStore<readonly ActivityBreadcrumb[]>([]);

/** Calls the listener after every change of the trail; returns what stops it. */
export const subscribeActivity = trail.subscribe;

const newest = (crumbs: readonly ActivityBreadcrumb[], now: number) =>
  crumbs.filter(({ timestamp }) => timestamp * 1000 >= now - ACTIVITY_WINDOW_MS).slice(-ACTIVITY_LIMIT);

/** The trail of the last hour. */
export const activityBreadcrumbs = (now = Date.now()): readonly ActivityBreadcrumb[] =>
  newest(trail.getSnapshot(), now);

/** A breadcrumb that says more than its category may is dropped without a word: recording never fails. */
export function recordActivity(crumb: ActivityBreadcrumb): void {
  if (!ActivityBreadcrumbSchema.safeParse(crumb).success) return;
  trail.set(newest([...trail.getSnapshot(), crumb], crumb.timestamp * 1000));
}

/** Removes the breadcrumbs that a delivered problem report carried: these very objects. */
export function forgetActivity(crumbs: readonly ActivityBreadcrumb[]): void {
  trail.set(trail.getSnapshot().filter((crumb) => !crumbs.includes(crumb)));
}

// Recorders

const timestampNow = () => breadcrumbTime(Date.now());

/** Returns the breadcrumb, for the report of the same failure. */
export function recordDictationActivity(data: DictationActivity): DictationBreadcrumb {
  const crumb = { timestamp: timestampNow(), category: "dictation" as const, data };
  recordActivity(crumb);
  return crumb;
}

/** Returns the failure as a problem report carries it. */
export function recordCallFailure(data: CallFailureData): VoiceFailure {
  recordActivity({ timestamp: timestampNow(), category: "call", data });
  return { category: "call", data };
}

export function recordLocalPathActivity(data: LocalPathActivity): void {
  recordActivity({ timestamp: timestampNow(), category: "chat.localPath", data });
}

export function recordUpdateInstallActivity({
  install_origin,
  install_errno,
  install_error_class,
}: UpdateInstallActivity): void {
  const data = { install_origin, install_errno, install_error_class };
  recordActivity({ timestamp: timestampNow(), category: "update.install", data });
}

/** How the dictation process ended; a code or a signal that says nothing known is left out. */
export function recordDictationExit(exitCode: unknown, signal: unknown): void {
  const isExitCode = Number.isInteger(exitCode) && Number(exitCode) >= 0 && Number(exitCode) <= 0xffff_ffff;
  const isSignal = typeof signal === "string" && /^SIG[A-Z0-9]+$/.test(signal);
  recordDictationActivity({
    stage: "exit",
    ...(isExitCode && { exit_code: Number(exitCode) }),
    ...(isSignal && { signal: DictationSignalSchema.catch("other").parse(signal) }),
  });
}

/** Notes one Runtime call, with the function returned, once it is known how the call went. */
export function runtimeCallBreadcrumb(
  tool: string,
  args: Readonly<Record<string, unknown>>,
  startedAt: number,
): (code: string, field?: string | null) => void {
  const collection = tool === "records_list" ? TableSchema.safeParse(args.collection).data : undefined;
  return (code, field) => {
    const now = Date.now();
    const data = {
      tool,
      code,
      duration_ms: Math.max(0, now - startedAt),
      ...(collection !== undefined && { collection }),
      ...(field !== undefined && { field: field?.slice(0, 128) ?? null }),
    };
    recordActivity({ timestamp: breadcrumbTime(now), category: "runtime", data });
  };
}

/** The controls whose use the trail names, by the message key of their label. */
export const UI_ACTIVITY_ACTIONS: ReadonlyMap<string, UiActivity["action"]> = new Map([
  ["chat.composer.send", "send"],
  ["chat.question.send", "send"],
  ["chat.composer.stop", "stop"],
  ["chat.capacity.stop", "stop"],
  ["chat.progress.stop", "stop"],
  ["sidebar.newChat", "new_chat"],
  ["sidebar.newPersonalChatWith", "new_chat"],
  ["project.channel.newThread", "new_chat"],
  ["profile.header.newChat", "new_chat"],
  ["profile.header.newPersonalChat", "new_chat"],
  ["coworkers.form.startChat", "new_chat"],
  ["skills.teach.start", "start_teaching"],
  ["chat.menu.archive", "archive"],
  ["project.menu.archive", "archive"],
  ["settings.title", "open_settings"],
  ["sidebar.account", "open_settings"],
]);

/** Notes a counted use of the application where the trail has a word for it. */
export function recordUiActivity(kind: UsageKind, feature: string): void {
  const action = kind === "setting" ? "change_setting" : UI_ACTIVITY_ACTIONS.get(feature);
  if (kind === "screen" || action === undefined) return;
  const data = { action, ...(kind === "setting" && { key: feature }) };
  recordActivity({ timestamp: timestampNow(), category: "ui", data });
}

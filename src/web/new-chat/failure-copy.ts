import { SkillNameSchema } from "@mivo/shared/records/trained-task";
import { type RuntimeErrorData, runnerFolderRefusal } from "@mivo/shared/runtime/protocol/errors";
import type { Row } from "../chat/delivery/start/planner";
import { commandErrorBanner, unsentBanner } from "../chat/notices/command-error";
import { chooseFolderAgainAction, nativeFoldersUnavailable } from "../chat/notices/folder-again";
import { isLaunchFolderMissing, type StartFailure } from "../coworkers/start-result";
import { isLoginRequiredCode } from "../engines/apps/login-detection";
import { quotaNotice } from "../engines/apps/quota-notice";
import { rateLimitFromError } from "../engines/apps/rate-limits";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { I18n } from "../i18n/use-i18n";
import { getHarnesses } from "../stores/harnesses";
import { saveRecord } from "../stores/record-write";
import type { BannerAction } from "../ui/banner";
import type { BannerSpec } from "../ui/banner-spec";
import type { ToastText } from "../ui/toasts";

// What a person is told when a new chat did not start, and what they can do then.

interface FailureToast {
  readonly title: ToastText;
  readonly detail: MessageKey;
  readonly code?: string;
}

/** Null for a failure that a banner tells of, for as long as it lasts. */
export function chatStartFailureCopy(failure: StartFailure): FailureToast | null {
  const { skillReadError: skillError } = failure;
  switch (failure.kind) {
    case "runtime":
    case "folder":
      return null;
    case "files":
      return skillError
        ? {
            title: skillFailureTitle(skillError),
            detail: "newChat.skillsFailed.body",
            code: skillError.code,
          }
        : { title: { key: "newChat.filesFailed.title" }, detail: "newChat.filesFailed.body" };
    case "draft":
      return { title: { key: "newChat.draftSaveFailed.title" }, detail: "newChat.draftSaveFailed.body" };
    case "data":
      if (failure.beforeStart)
        return { title: { key: "newChat.leadSaveFailed.title" }, detail: "newChat.leadSaveFailed.body" };
      return { title: { key: "newChat.saveFailed.title" }, detail: "newChat.saveFailed.body" };
  }
}

export function skillFailureTitle({ code, details }: RuntimeErrorData): ToastText {
  if (code !== "path_not_found") return { key: "newChat.skillsFailed.title" };
  if (details?.reason === "installed_folder_missing") return { key: "newChat.skillFolderMissing.title" };
  const skill = SkillNameSchema.safeParse(details?.skill).data;
  return details?.reason === "skill_missing" && skill !== undefined
    ? { key: "newChat.namedSkillMissing.title", values: { skill } }
    : { key: "newChat.skillMissing.title" };
}

interface StartContext {
  readonly agent: string;
  /** The AI app that the coworker works through; null where Mivo chooses. */
  readonly engine: string | null;
  readonly onRetry: () => void;
  readonly onNewFolder: () => void;
  /** Opens the choice of AI app and model. */
  readonly onOpenPicker?: (() => void) | undefined;
  /** The AI apps that could do the work in its place. */
  readonly alternatives?: readonly string[];
  readonly isConnected: boolean;
  /** The project that the chat will be in. */
  readonly project?: Row<"projects"> | undefined;
}

/** The banner of what the Runtime refused, or of a folder that cannot be worked in; null for other failures. */
export function startFailureBanner(
  i18n: I18n,
  failure: StartFailure,
  {
    agent,
    engine,
    onRetry,
    onNewFolder,
    onOpenPicker,
    alternatives = [],
    isConnected,
    project,
  }: StartContext,
): BannerSpec | null {
  const { text } = i18n;
  const retry = {
    label: text("common.tryAgain"),
    track: "common.tryAgain",
    onClick: onRetry,
  } as const;
  if (failure.kind === "runtime") {
    const limit = rateLimitFromError(failure.error, getHarnesses(), "chatStart", engine);
    if (limit)
      return quotaNotice(i18n, {
        agent,
        limit,
        short: true,
        ...(onOpenPicker && { onOpenPicker }),
        onRetry,
        alternatives: engine === null ? [] : alternatives,
      });
    if (failure.error.code === "runtime_unreachable" && isConnected)
      return { ...unsentBanner(text), action: { ...retry, variant: "primary" } };
    return runtimeFailureBanner(text, failure.error, retry, {
      agent,
      phase: "start",
      folder: project?.value.folder,
      onChooseModel: onOpenPicker,
    });
  }
  if (failure.kind !== "folder") return null;
  if (project && failure.reason === "cwd_missing")
    return { ...projectFolderBanner(text, project, onRetry), action: retry };
  const isMissing = isLaunchFolderMissing(failure);
  const key = isMissing ? "newChat.personalFolderMissing" : "newChat.folderFailed";
  const title = text(`${key}.title`);
  return {
    tone: "error",
    icon: "triangle-alert",
    title,
    detail: text(`${key}.body`),
    report: { title, code: `${key}.title`, key: `${key}.title` },
    action: isMissing
      ? {
          ...retry,
          label: text("newChat.personalFolderMissing.retry"),
          track: "newChat.personalFolderMissing.retry",
          onClick: onNewFolder,
        }
      : retry,
  };
}

/** Another AI app may take what these refuse. */
const APP_REFUSALS: ReadonlySet<RuntimeErrorData["code"]> = new Set([
  "login_required",
  "no_harness_available",
  "harness_not_found",
  "harness_disabled",
  "harness_not_installed",
  "harness_error",
  "harness_timeout",
  "harness_feature_unavailable",
  "auto_model_frontier",
  "unknown_model",
]);

export const isAppRefusal = (failure: StartFailure): boolean =>
  failure.kind === "runtime" && APP_REFUSALS.has(failure.error.code);

/** Why a message could not start its chat, with what helps beside sending it again. */
export function refusedMessageReason(
  i18n: I18n,
  failure: StartFailure,
  context: StartContext,
): BannerSpec | null {
  const { text } = i18n;
  const copy = chatStartFailureCopy(failure);
  if (copy)
    return {
      tone: "error",
      icon: "triangle-alert",
      title: text(copy.title.key, copy.title.values),
      detail: text(copy.detail),
    };
  const banner = startFailureBanner(i18n, failure, context);
  if (!banner) return null;
  const { action, extra, alternatives = [], ...reason } = banner;
  const remedies = [action, extra, ...alternatives].flatMap((remedy) => remedy ?? []);
  return { ...reason, alternatives: remedies.filter(({ track }) => track !== "common.tryAgain") };
}

function runtimeFailureBanner(
  text: I18n["text"],
  error: RuntimeErrorData,
  retry: BannerAction,
  context: Parameters<typeof commandErrorBanner>[2],
): BannerSpec {
  const banner = commandErrorBanner(text, error, context);
  // Once signed in, the person has it begin.
  if (isLoginRequiredCode(error.code)) return { ...banner, extra: retry };
  const isFolder = error.code === "cwd_not_allowed" && !runnerFolderRefusal(error);
  const canRetry = banner.retryable !== false && !(isFolder && nativeFoldersUnavailable());
  return {
    ...banner,
    ...(canRetry && !banner.action && { action: retry }),
    ...(isFolder && banner.extra && { extra: chooseFolderAgainAction(text, retry.onClick) }),
  };
}

/** Lets the person say where the project is now, which has the chat start there. */
function projectFolderBanner(
  text: I18n["text"],
  { id, value }: Row<"projects">,
  onRetry: () => void,
): BannerSpec {
  const key = "newChat.projectFolderMissing.title";
  const title = text(key);
  const canChoose = !nativeFoldersUnavailable();
  return {
    tone: "error",
    icon: "triangle-alert",
    title,
    detail: text(canChoose ? "newChat.projectFolderMissing.body" : "newChat.projectFolderMissing.webBody"),
    report: { title, code: key, key },
    ...(canChoose && {
      extra: chooseFolderAgainAction(text, async (folder) => {
        if (await saveRecord("projects", id, { ...value, folder }, value)) onRetry();
      }),
    }),
  };
}

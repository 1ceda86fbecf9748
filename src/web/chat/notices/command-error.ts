/*
 * Turns the refusal of a command into the banner that the person reads. Refusals with a banner of
 * their own are tried first, in a fixed order, and the first that fits is returned. The rest go
 * through a lookup that picks title and body keys by code, reason and phase, and then get the
 * folder's name, buttons and a report. The lookup also serves notices outside the chat, which take
 * keys in place of finished text. Nothing is kept here between calls: chat records and device
 * features are read when a banner is built.
 */
import { type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import {
  isCwdMissing,
  isHarnessNotSelected,
  isOwnershipRefusal,
  OUT_OF_RESOURCES_TEXTS,
  type RuntimeErrorData,
  resumeRefusalReason,
  runnerFolderRefusal,
} from "@mivo/shared/runtime/protocol/errors";
import { isMessageTooLong } from "@mivo/shared/runtime/protocol/tools/sessions";
import { featureOff } from "../../device/bridge";
import { signInOffer } from "../../engines/actions/run-action";
import { aiAppName } from "../../engines/apps/names";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { I18n } from "../../i18n/use-i18n";
import { newChatHash, personalNewHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { findChat } from "../../stores/records";
import type { BannerSpec } from "../../ui/banner-spec";
import { claudeUpdateBanner, isClaudeUpdateRefusal } from "./claude-update";
import { chooseModelAction, engineRefusalDetail, openEngineAction } from "./engine-refusal";
import {
  chatProject,
  chooseFolderAgainAction,
  folderMissingBanner,
  nativeFoldersUnavailable,
} from "./folder-again";
import { policyRefusalBanner } from "./policy-refusal";

// What a person is told when a command of theirs failed.

type Text = I18n["text"];
/**
 * "start" has its own texts for harness_error, and for no_harness_available where the details say
 * more.
 */
export type CommandPhase = "start" | "continue";
/**
 * A bare code carries no details, so the cases that depend on a reason, a harness or a resource
 * pass it by.
 */
type FailedCommand = RuntimeErrorData | RuntimeErrorCode;

interface CommandErrorKeys {
  readonly title: MessageKey;
  readonly body: MessageKey;
  /**
   * Only false can be written. Left out, the banner gets no retryable field at all.
   */
  readonly retryable?: false;
}

/**
 * The generic parameter and the const assertion keep the literal type, so ownTexts("forbidden")
 * has the type of "errors.command.forbidden.title" and a code without such texts fails to compile
 * where keys are expected.
 */
const ownTexts = <Code extends string>(code: Code) =>
  ({ title: `errors.command.${code}.title`, body: `errors.command.${code}.body` }) as const;

/** A code without a row gets the unknown texts. */
const COMMAND_ERROR_KEYS: { readonly [C in RuntimeErrorCode]?: CommandErrorKeys } = {
  attachment_staging_failed: {
    title: "errors.command.invalid_state.title",
    body: "errors.command.attachmentStaging.body",
  },
  no_harness_available: { title: "newChat.noEnabled.title", body: "newChat.noEnabled.body" },
  harness_feature_unavailable: ownTexts("harness_feature_unavailable"),
  onboarding_required: ownTexts("onboarding_required"),
  invalid_params: ownTexts("invalid_params"),
  forbidden: ownTexts("forbidden"),
  runtime_unreachable: ownTexts("runtime_unreachable"),
  cwd_not_allowed: ownTexts("cwd_not_allowed"),
  harness_not_found: ownTexts("harness_not_found"),
  harness_disabled: ownTexts("harness_disabled"),
  session_limit_reached: ownTexts("session_limit_reached"),
  session_not_found: ownTexts("session_not_found"),
  invalid_state: ownTexts("invalid_state"),
  permission_not_found: ownTexts("permission_not_found"),
  harness_not_installed: ownTexts("harness_not_installed"),
  harness_error: ownTexts("harness_error"),
  auto_model_frontier: ownTexts("auto_model_frontier"),
  session_busy: ownTexts("session_busy"),
  internal_error: ownTexts("internal_error"),
};

/**
 * Also what out_of_resources ends with when its details name neither disk nor memory.
 */
const UNKNOWN_COMMAND_ERROR: CommandErrorKeys = ownTexts("unknown");

/** What the details of a refusal say more exactly than its code. */
const REASON_KEYS: Readonly<Record<string, CommandErrorKeys>> = {
  "harness_not_installed no_adapter": {
    title: "errors.command.noAdapter.title",
    body: "errors.command.noAdapter.body",
  },
  "runner_unsupported attachment_transfer": {
    title: "errors.command.unknown.title",
    body: "errors.command.attachmentRunnerUpdate.body",
  },
  "invalid_params attachment_original_folder": {
    title: "errors.folder.title",
    body: "errors.command.attachmentOriginalFolder.body",
  },
  "invalid_params attachment_destination_unwritable": {
    title: "errors.command.invalid_state.title",
    body: "errors.command.attachmentDestinationUnwritable.body",
  },
  "invalid_params attachment_source_unsafe": {
    title: "errors.command.invalid_state.title",
    body: "errors.command.attachmentCopyUnreadable.body",
  },
  "harness_feature_unavailable limits_not_compiled": {
    title: "limits.compile.title",
    body: "limits.compile.body",
  },
};

const START_FAILED = "errors.command.harness_error.start.title";
/**
 * Keyed by the reason alone, because it is read only once the code is known to be harness_error
 * and the phase to be "start".
 */
const START_ERROR_COPY: Readonly<Record<string, CommandErrorKeys>> = {
  managed_mcp_policy: {
    title: START_FAILED,
    body: "errors.command.harness_error.start.managedMcpPolicy.body",
    retryable: false,
  },
  codex_sandbox_policy: {
    title: START_FAILED,
    body: "errors.command.harness_error.start.codexSandboxPolicy.body",
    retryable: false,
  },
};

/** Their texts send the person to the AI apps. */
const MENDED_IN_SETTINGS: ReadonlySet<RuntimeErrorCode> = new Set<RuntimeErrorCode>([
  "harness_disabled",
  "harness_not_found",
  "harness_not_installed",
  "no_harness_available",
]);

const codeOf = (error: FailedCommand): RuntimeErrorCode => (typeof error === "string" ? error : error.code);
const detailsOf = (error: FailedCommand) => (typeof error === "string" ? undefined : error.details);
/**
 * A reason that is absent or not a string becomes an empty one, so that callers can build a table
 * key or test a pattern without a check of their own.
 */
const reasonOf = (error: FailedCommand): string => {
  const reason = detailsOf(error)?.reason;
  return typeof reason === "string" ? reason : "";
};

/**
 * The key comes from the error. A plain lookup of a reason like "constructor" would find the
 * member that every object inherits and take it for a row.
 */
const ownEntry = <V>(table: Readonly<Record<string, V>>, key: string): V | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;

/**
 * Goes from the most exact to the most general: code with reason, a message that is too long, the
 * start phase, the resource, the code's own row, the unknown texts. A harness_error with the
 * reason managed_mcp_policy thus gets its special body on "start", but the plain harness_error row
 * on "continue".
 */
export function commandErrorKeys(error: FailedCommand, phase: CommandPhase): CommandErrorKeys {
  const code = codeOf(error);
  const reason = reasonOf(error);
  // The two are joined by a space, as in "harness_not_installed no_adapter". Without a reason the
  // key ends in that space and matches no row.
  const special = ownEntry(REASON_KEYS, `${code} ${reason}`);
  if (special) return special;
  if (typeof error !== "string" && isMessageTooLong(error))
    return {
      title: "errors.command.messageTooLong.title",
      body: "errors.command.messageTooLong.body",
      retryable: false,
    };
  // Has to come before the table by code, whose row for no_harness_available would answer with the
  // newChat.noEnabled texts.
  if (phase === "start" && code === "no_harness_available" && isHarnessNotSelected(detailsOf(error)))
    return { title: "errors.command.auto_model_frontier.title", body: "newChat.modelUnavailable.body" };
  if (phase === "start" && code === "harness_error")
    return (
      ownEntry(START_ERROR_COPY, reason) ?? {
        title: START_FAILED,
        body: "errors.command.harness_error.start.body",
      }
    );
  // With { resource: "disk" } the disk texts are returned. The code has no row of its own, so
  // other values fall through to the unknown texts.
  const resource = detailsOf(error)?.resource;
  if (code === "out_of_resources" && (resource === "disk" || resource === "memory"))
    return OUT_OF_RESOURCES_TEXTS[resource];
  return COMMAND_ERROR_KEYS[code] ?? UNKNOWN_COMMAND_ERROR;
}

/** The same for a notice away from the chat, of something that its coworker was to go on with. */
export function continueErrorCopy(code: string, agent: string) {
  // Only a code goes in, so no reason or resource can refine the result, and whether a retry makes
  // sense is dropped. Keys and values are returned side by side, not yet translated.
  const { title, body } = commandErrorKeys(code as RuntimeErrorCode, "continue");
  const values = { agent, code };
  return { title: { key: title, values }, detail: { key: body, values }, code } as const;
}

interface CommandErrorContext {
  /** The coworker's name. */
  readonly agent: string;
  /** The folder that the chat works in. */
  readonly folder?: string | undefined;
  /**
   * Taken as "continue" when left out.
   */
  readonly phase?: CommandPhase;
  /** Opens the choice of the chat's model and AI app. */
  readonly onChooseModel?: (() => void) | undefined;
  /**
   * Without it there is no banner for a missing folder, and the one for an account mismatch has no
   * button.
   */
  readonly sessionId?: string | undefined;
  /** Sends the message again that the command was about; without it the person does. */
  readonly onSendAgain?: (() => void) | undefined;
}

/** The banner of a command that failed. */
export function commandErrorBanner(
  text: Text,
  error: FailedCommand,
  { agent, folder, phase = "continue", onChooseModel, sessionId, onSendAgain }: CommandErrorContext,
): BannerSpec {
  const code = codeOf(error);
  const reason = reasonOf(error);
  const details = detailsOf(error);
  // Asked first because this reason comes with codes that have general texts, such as
  // harness_feature_unavailable, and those would hide the offer to update.
  if (isClaudeUpdateRefusal(error)) return claudeUpdateBanner(text);
  if (reason === "claude_account_mismatch") return claudeAccountMismatchBanner(text, sessionId);
  // Must run before the lookup: copilot_mcp_policy_blocked arrives as a harness_error, which has a
  // row of its own there.
  const policy = policyRefusalBanner(text, error, onChooseModel);
  if (policy) return policy;
  // Without a harness in the details there is no app to name or to sign in to, so the refusal goes
  // on to the lookup and ends with the unknown texts.
  if (code === "login_required" && typeof details?.harness === "string")
    return signedOutBanner(text, details.harness, agent);
  // Needs the full error, a missing folder, a session and a project found for it. If one of them
  // is lacking, the ordinary texts follow, for invalid_params for example.
  const project =
    typeof error !== "string" && isCwdMissing(error) && sessionId !== undefined && chatProject(sessionId);
  if (project) return folderMissingBanner(text, agent, sessionId, project, onSendAgain);
  // The message may have arrived or not, so this is no error to report: the tone is neutral, and
  // there is neither a button nor a report.
  if (code === "delivery_uncertain")
    return { tone: "neutral", title: text("chat.steering.uncertain"), icon: "clock" };
  const harness = details?.harness;
  // The pattern takes both spellings: model_disabled is about one model, models_disabled about
  // those of the app. With the harness "claude" and models_disabled the title is
  // engines.models.modelsDisabled with the app's name. The way out is the model choice if the
  // caller can open it, otherwise the app's settings.
  if (code === "no_harness_available" && typeof harness === "string" && /^models?_disabled$/.test(reason)) {
    const key = reason === "model_disabled" ? "modelDisabled" : "modelsDisabled";
    const title = text(`engines.models.${key}`, { app: aiAppName(harness) });
    const wayOut = onChooseModel
      ? chooseModelAction(text, onChooseModel, "secondary")
      : openEngineAction(text, harness);
    return { tone: "error", title, icon: "triangle-alert", extra: wayOut };
  }

  // A refusal by a runner brings its own body, folder and computer, so it bypasses the lookup. It
  // also rules out the folder picker further down.
  const runner = runnerFolderRefusal(error);
  const keys: CommandErrorKeys = runner
    ? { title: "errors.command.cwd_not_allowed.title", body: runner.body }
    : commandErrorKeys(error, phase);
  // For the text, a runner's folder comes first, then the folder that was refused, then the
  // chat's, and at last the words for "this folder". The refused one goes before the chat's
  // because the two can differ.
  const refusedFolder = code === "cwd_not_allowed" && typeof details?.cwd === "string" ? details.cwd : folder;
  const values = {
    agent,
    code,
    computer: runner?.computer ?? "",
    folder: runner?.folder ?? refusedFolder ?? text("errors.command.cwd_not_allowed.thisFolder"),
  };
  const title = text(keys.title, values);
  const asksForPicker = code === "cwd_not_allowed" && !runner;
  // Says for each app why it could not take a new chat. Null on "continue" and for other codes,
  // which keep the detail from their keys.
  const refusedApps =
    phase === "start" && code === "no_harness_available"
      ? engineRefusalDetail(text, details, agent, onChooseModel)
      : null;
  // These refusals get no report: forbidden with app_ownership_unavailable goes without, while
  // forbidden with scratch_workspace has one.
  const isOwnership = typeof error !== "string" && isOwnershipRefusal(resumeRefusalReason(error));
  // The order of the spreads counts. What the refused apps say comes last and so replaces the
  // detail and the button set before it, while the title stays. Only without it do the codes in
  // MENDED_IN_SETTINGS get the button to the AI apps. A condition that is false spreads to
  // nothing, so its field is absent.
  return {
    tone: "error",
    title,
    icon: "triangle-alert",
    // Its text sends the person to a folder picker, which only the desktop has.
    ...(!(asksForPicker && nativeFoldersUnavailable()) && { detail: text(keys.body, values) }),
    ...(asksForPicker && !nativeFoldersUnavailable() && { extra: chooseFolderAgainAction(text) }),
    ...(keys.retryable === false && { retryable: false }),
    ...(!isOwnership && { report: { title, code, key: keys.title } }),
    ...(refusedApps ??
      (MENDED_IN_SETTINGS.has(code) &&
        !featureOff("engineSettings") && { extra: openEngineAction(text, harness) })),
  };
}

/** Nobody could be reached for a message, and the connection is back. It could be taken for one that went out. */
export const unsentBanner = (text: Text): BannerSpec => ({
  tone: "neutral",
  title: text("errors.command.unsent.title"),
  detail: text("errors.command.unsent.body"),
  icon: "info",
});

/** The AI app needs the person's sign-in first. */
function signedOutBanner(text: Text, harness: string, agent: string): BannerSpec {
  // Undefined for a harness that is not a known engine. The title still names it, but there is no
  // sign-in to offer.
  const engine: EngineId | undefined = EngineIdSchema.safeParse(harness).data;
  const values = { agent, engine: aiAppName(harness) };
  const offer = engine && !featureOff("engineSetup") ? signInOffer(engine) : null;
  // Detail and button come together or not at all: without an offer only the title is left.
  return {
    tone: "error",
    title: text("engines.signedOut.title", values),
    icon: "triangle-alert",
    ...(offer && {
      detail: text("engines.signedOut.body", values),
      action: {
        label: text(offer.label),
        track: offer.label,
        variant: "primary",
        onClick: offer.start,
      },
    }),
  };
}

/**
 * The banner is final, and its way out is a new chat with the same coworker. Where the session
 * belongs to no chat in the records, the button is left out.
 */
export function claudeAccountMismatchBanner(text: Text, sessionId?: string): BannerSpec {
  const chat = sessionId === undefined ? undefined : findChat(sessionId)?.value;
  return {
    tone: "error",
    title: text("chat.engineError.claudeAccountMismatch"),
    icon: "triangle-alert",
    retryable: false,
    ...(chat && {
      action: {
        label: text("newChat.title"),
        track: "newChat.title",
        variant: "primary",
        // A chat outside a project has null as its project and leads to the personal page for a
        // new chat, others to that of their project.
        onClick: () =>
          navigate(
            chat.project_id === null
              ? personalNewHash(chat.coworker_id)
              : newChatHash(chat.project_id, chat.coworker_id),
          ),
      },
    }),
  };
}

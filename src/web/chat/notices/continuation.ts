/*
 * Turns the state of a chat's move to another AI app into the one banner that the chat shows, or
 * none. useContinuationBanner reads the stores and passes the state to continuationBanner, which
 * asks continuationStatus for a verdict in message keys and then adds words and buttons. Where
 * apps refused, continuationNoApps finds a reason for each, and detailText and waysOut both work
 * from that list. The hook then replaces some failures with closer wording, for a missing folder,
 * a usage limit or a refused model. Nothing here changes the move except the buttons, which call
 * back into the delivery code.
 */
import { lacksAdapter } from "@mivo/shared/engines/adapter";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { runnerFolderRefusal } from "@mivo/shared/runtime/protocol/errors";
import type { Harness, RoutingCandidate } from "@mivo/shared/runtime/protocol/harness";
import { featureOff } from "../../device/bridge";
import { signInOffer } from "../../engines/actions/run-action";
import { aiAppName } from "../../engines/apps/names";
import { rateLimitFromError, rateLimitMessage } from "../../engines/apps/rate-limits";
import { doubtUsageLimit } from "../../engines/apps/watch";
import { modelName } from "../../engines/models/rules";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import type { EventLog } from "../../stores/event-log";
import { findHarness, useHarnesses } from "../../stores/harnesses";
import { useChatValue, useSettings } from "../../stores/records";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";
import { canRetryChatContinuation } from "../delivery/continuation/remembered";
import {
  blocksWork,
  canChooseChatContinuation,
  continuationAllowsReplacement,
} from "../delivery/continuation/rules";
import { lacksFolder, retryChatContinuation } from "../delivery/continuation/start";
import { type ChatContinuationState, useContinuation } from "../delivery/continuation/store";
import { commandErrorBanner } from "./command-error";
import { findRateLimitNotice } from "./engine-error";
import { openEngineAction, preferEnabledCandidates } from "./engine-refusal";
import {
  chatProject,
  chooseFolderAgainAction,
  folderMissingBanner,
  nativeFoldersUnavailable,
} from "./folder-again";

// What a person is told while their chat moves to another AI app, and when that fails.

type Text = I18n["text"];

/** The AI apps that the person works with; null: all. */
type EngineChoice = readonly string[] | null;

/** One AI app that could not take over, with the sentence that says why. */
interface NoApp {
  readonly harness: string;
  /**
   * Serves as text and as a marker: detailText and waysOut compare it to tell what kind of
   * obstacle this is.
   */
  readonly key: MessageKey;
}

/**
 * Deliberately partial: a reason without an entry gives no key, and continuationNoApps then leaves
 * that app out.
 */
const NO_APP_KEYS: { readonly [Reason in RoutingCandidate["reason"]]?: MessageKey } = {
  not_installed: "chat.continuation.noApp.missing",
  disabled: "chat.continuation.noApp.disabled",
  missing_capability: "chat.continuation.noApp.capability",
  not_logged_in: "engines.signedOut.body",
};
const SIGNED_OUT = NO_APP_KEYS.not_logged_in;
/**
 * These two are not in the table above because the reason alone does not decide them: one also
 * needs the person's choice of apps, the other the list of harnesses.
 */
const UNSELECTED = "chat.continuation.noApp.unselected";
const UNCONNECTED = "chat.continuation.noApp.unconnected";

/** Refusals that are about the AI apps which were to take over, and what they say of the one that they name. */
const APP_REFUSALS: ReadonlyMap<string | undefined, RoutingCandidate["reason"] | undefined> = new Map([
  ["no_harness_available", undefined],
  ["login_required", "not_logged_in"],
  ["harness_not_installed", "not_installed"],
]);

type Wanted = Pick<ChatContinuationState, "operation" | "refusal" | "error" | "selection">;
/**
 * A failure names either one app, perhaps with a reason, or a list of candidates;
 * continuationNoApps reads both forms.
 */
type RefusalDetails = {
  readonly harness?: string | undefined;
  readonly reason?: string | undefined;
  readonly candidates?: readonly RoutingCandidate[] | undefined;
};

/** Why each of the AI apps could not take over. */
export function continuationNoApps(
  { operation, refusal, error, selection }: Wanted,
  choice: EngineChoice,
  harnesses: readonly Harness[],
): readonly NoApp[] {
  const isChosen = (harness: string) => choice === null || choice.includes(harness);
  // The apps that the move aimed at: the single one asked for, or all candidates where harness is
  // null. Without a selection there are none.
  const asked = selection
    ? selection.harness === null
      ? selection.candidate_harnesses
      : [selection.harness]
    : [];
  // Here the choice of apps is itself the obstacle, so no failure details are read: with choice
  // ["codex"] and "claude" asked for, the result is "claude" as unselected.
  if (refusal === "selection")
    return asked.filter((harness) => !isChosen(harness)).map((harness) => ({ harness, key: UNSELECTED }));

  // An error about something else must not hide what the operation's failure says of the apps, so
  // it counts only with a code from APP_REFUSALS.
  const failure = error && APP_REFUSALS.has(error.code) ? error : operation?.failure;
  const details: RefusalDetails | null | undefined = failure?.details;
  if (!details) return [];
  const { harness: named, candidates = [] } = details;
  // The code decides before the details do: login_required gives not_logged_in whatever they say.
  // For no_harness_available the map holds undefined, so the reason in the details is used.
  const reason = APP_REFUSALS.get(failure?.code) ?? details.reason;
  // A named app with a reason is put in the shape of a candidate, so that both forms go through
  // the same steps below.
  const refused =
    named !== undefined && reason !== undefined
      ? [{ id: named, eligible: false, reason: reason as RoutingCandidate["reason"] }]
      : candidates.filter(({ eligible }) => !eligible);
  // A selection from another request says nothing of this operation's candidates. Before there is
  // an operation, the selection counts as it is.
  const isOfSelection = !operation || selection?.request_id === operation.request_id;
  const wanted = isOfSelection ? (selection?.candidate_harnesses ?? []) : [];
  const reasons = refused.flatMap((candidate) => {
    const { id, reason: why } = candidate;
    // Being off is worth telling only of an app that was named or wanted; otherwise each
    // unselected app would be listed as an obstacle.
    const isOff = (id === named || wanted.includes(id)) && (why === "not_selected" || why === "disabled");
    const isUnconnected = why === "not_installed" && lacksAdapter(harnesses.find((known) => known.id === id));
    // For a wanted app that is "disabled", a choice without it gives UNSELECTED, while a choice of
    // null gives the table's sentence for disabled. With "not_selected" and a choice of null there
    // is no key, so the app drops out.
    const key = isOff && !isChosen(id) ? UNSELECTED : isUnconnected ? UNCONNECTED : NO_APP_KEYS[why];
    return key ? [{ reason: why, harness: id, key }] : [];
  });
  // The reason is carried this far only for preferEnabledCandidates; callers get just the app and
  // its key.
  return preferEnabledCandidates(reasons).map(({ harness, key }) => ({ harness, key }));
}

interface ContinuationNotice {
  readonly tone: BannerSpec["tone"];
  readonly message: MessageKey;
  readonly detail: MessageKey;
  /**
   * Also decides the icon, and in waysOut whether choosing a model is offered: false stands for a
   * move still under way.
   */
  readonly retry: boolean;
  readonly noApps?: readonly NoApp[];
}

const PROGRESS = { tone: "neutral", message: "chat.continuation.progress.title", retry: false } as const;
const FAILED = { tone: "error", message: "chat.continuation.failed.title", retry: true } as const;

/** What there is to say of the move, in any language. */
export function continuationStatus(
  state: ChatContinuationState,
  choice: EngineChoice = null,
  harnesses: readonly Harness[] = [],
): ContinuationNotice | null {
  const { operation, refusal, error } = state;
  const phase = operation?.phase;
  // The newer command error goes before the failure kept in the operation, and the checks below
  // run from the most specific cause to the most general.
  const code = error?.code ?? operation?.failure?.code;
  const isQuota = operation?.reason === "quota";
  // Comes first, so that a failure still held in the state does not show while another try or a
  // cancellation runs.
  if (state.retrying || state.cancelling || phase === "abandoning")
    return { ...PROGRESS, detail: "chat.continuation.progress.body" };
  // It failed before somebody gave it up; the chat is as it was.
  if (phase === "cancelled" && !refusal && !error) return null;
  // continuationBanner and detailText recognise a refused folder by this exact detail key, so a
  // change here must be made there too.
  if (code === "cwd_not_allowed") return { ...FAILED, detail: "errors.command.cwd_not_allowed.body" };
  if (lacksFolder(state)) return { ...FAILED, detail: "chat.continuation.folderMissing.body" };
  // A move forced by a usage limit gets its own sentence, since the person did not ask for it.
  // noApps is left out when empty, and the general detail then shows.
  if (refusal === "selection" || APP_REFUSALS.has(code)) {
    const noApps = continuationNoApps(state, choice, harnesses);
    const detail = isQuota ? "chat.continuation.quota.unavailable" : "newChat.noEnabled.body";
    return { ...FAILED, detail, ...(noApps.length > 0 && { noApps }) };
  }
  // Catches the failures without a closer explanation. It must stay above the next check, or a
  // cancelled move with an error would show nothing.
  if (refusal || error || operation?.failure || phase === "failed" || phase === "abandoned")
    return { ...FAILED, detail: "chat.continuation.failed.body" };
  // Without an operation, `starting` is the only sign that a move has begun.
  if (phase === "complete" || phase === "cancelled" || (!operation && !state.starting)) return null;
  return {
    ...PROGRESS,
    detail: isQuota ? "chat.continuation.quota.body" : "chat.continuation.progress.body",
  };
}

interface BannerContext {
  /** The coworker's name. */
  readonly agent: string;
  /**
   * Left out, detailText says "this folder" in the person's language.
   */
  readonly folder?: string | undefined;
  /**
   * Left out where no retry is possible; the banner then has neither the retry button nor the
   * folder choice.
   */
  readonly retry?: (() => void) | undefined;
  /** Opens the choice of the chat's AI app and model. */
  readonly chooseModel?: (() => void) | undefined;
  /**
   * Left out, waysOut asks continuationAllowsReplacement.
   */
  readonly canChoose?: boolean;
  readonly choice?: EngineChoice;
  readonly harnesses?: readonly Harness[];
  /** The person chose another AI app, and the chat stays with its own where that fails. */
  readonly choseApp?: { readonly wanted: string; readonly current: string } | null;
}

export function continuationBanner(
  state: ChatContinuationState | null,
  text: Text,
  context: BannerContext,
): BannerSpec | null {
  const { agent, folder, retry, choice = null, harnesses } = context;
  const status = state && continuationStatus(state, choice, harnesses);
  if (!status) return null;
  const { tone } = status;
  const again: BannerAction | undefined = retry && {
    label: text("chat.continuation.retry"),
    track: "chat.continuation.retry",
    variant: "primary",
    onClick: retry,
  };
  // A folder refused by the runner has its own banner for commands. Its extra button is dropped
  // and its action becomes the retry of the move, since the failed step is the move and not a
  // message.
  if (tone === "error" && state.error && runnerFolderRefusal(state.error) && again) {
    const { extra: _, ...banner } = commandErrorBanner(text, state.error, { agent, folder, phase: "start" });
    return { ...banner, action: again };
  }

  const isAboutFolder = status.detail === "errors.command.cwd_not_allowed.body";
  // Where native folders are unavailable, a refused folder leaves only the title: detail, retry
  // and folder choice all drop out.
  const isHidden = isAboutFolder && nativeFoldersUnavailable();
  // While the move still runs, the title speaks of progress; only a failure names the app that the
  // person wanted.
  const chosen = tone === "error" ? context.choseApp : null;
  const key = chosen ? "chat.switchFailed.title" : status.message;
  const title = text(key, chosen ? { engine: aiAppName(chosen.wanted) } : {});
  const chooseFolder = isAboutFolder && !isHidden && retry && chooseFolderAgainAction(text, retry);
  // The folder choice takes the place of the other ways out, because another app or model would
  // not cure a refused folder.
  const extra = chooseFolder || waysOut(state, status, text, context);
  return {
    tone,
    title,
    icon: status.retry ? "triangle-alert" : "clock",
    ...(!isHidden && { detail: detailText(status, text, context, chosen) }),
    ...(isReported(state, tone) && { report: { title, code: "no_harness_available", key } }),
    ...(!isHidden && status.retry && again && { action: again }),
    ...(extra && { extra }),
  };
}

/**
 * Only a failed move that the person asked for is reported, and only where no app could take it.
 * The operation's reason goes before the selection's.
 */
function isReported(
  { operation, selection, error }: ChatContinuationState,
  tone: BannerSpec["tone"],
): boolean {
  const isManual = (operation ?? selection)?.reason === "manual";
  return tone === "error" && isManual && (error ?? operation?.failure)?.code === "no_harness_available";
}

function detailText(
  { detail, noApps = [] }: ContinuationNotice,
  text: Text,
  { agent, folder = text("errors.command.cwd_not_allowed.thisFolder") }: BannerContext,
  chosen: BannerContext["choseApp"],
): string {
  // Present only when a chosen app failed; it tells that the chat stays with its current one.
  const stays = chosen && text("chat.switchFailed.body", { agent, current: aiAppName(chosen.current) });
  const sentences = noApps.map(({ harness, key }) => {
    const values = { engine: aiAppName(harness), agent };
    if (key !== SIGNED_OUT) return text(key, values);
    const title = text("engines.signedOut.title", values);
    // The request to sign in is left off where the chat goes on with its own app, or where setting
    // up apps is turned off.
    return stays || featureOff("engineSetup") ? title : `${title} ${text(key, values)}`;
  });
  // Several apps can give the same sentence, so the Set keeps one of each. With two different
  // obstacles and a chosen app, the detail has three lines, the one about staying last.
  if (sentences.length > 0) return [...new Set(sentences), ...(stays ? [stays] : [])].join("\n");
  // Replaces the general explanation, but not that of a refused folder, which the person has to
  // read to put it right.
  if (stays && detail !== "errors.command.cwd_not_allowed.body") return stays;
  const body = text(detail, { agent, folder });
  return detail === "newChat.noEnabled.body" ? `${text("newChat.noEnabled.title")}. ${body}` : body;
}

/**
 * Gives at most one button, the first that fits: the app's settings, then signing in, then
 * choosing another app or model. A feature that is off lets the next one have its turn.
 */
function waysOut(
  state: ChatContinuationState,
  { detail, noApps = [], retry: canRetry }: ContinuationNotice,
  text: Text,
  { chooseModel, canChoose = continuationAllowsReplacement(state) }: BannerContext,
): BannerAction | null {
  const inSettings = noApps.find(({ key }) => key === UNSELECTED || key === UNCONNECTED);
  if (inSettings && !featureOff("engineSettings")) return openEngineAction(text, inSettings.harness);
  const signedOut = noApps.find(({ key }) => key === SIGNED_OUT);
  // An id that the schema does not know, or no signed-out app at all, gives no data and so no
  // offer to sign in.
  const engine = EngineIdSchema.safeParse(signedOut?.harness).data;
  if (engine && !featureOff("engineSetup")) {
    const { label, start } = signInOffer(engine);
    return { label: text(label), track: label, variant: "secondary", onClick: start };
  }
  const needsOther = noApps.some(
    ({ key }) => key === "chat.continuation.noApp.missing" || key === "chat.continuation.noApp.capability",
  );
  // Another model helps with a general failure, an app that is missing or incapable, or a move
  // still running. If the only app is "disabled", none holds and there is no button.
  const helps = detail === "chat.continuation.failed.body" || needsOther || !canRetry;
  if (!chooseModel || !canChoose || !helps) return null;
  const label = needsOther ? "chat.rateLimit.chooseApp" : "chat.engineError.chooseModel";
  return { label: text(label), track: label, variant: "secondary", onClick: chooseModel };
}

interface ChatContext {
  readonly agent: string;
  /** The AI app that the chat is with. */
  readonly engine: string;
  /**
   * Null or undefined shows as the default model's name.
   */
  readonly model: string | null | undefined;
  readonly folder: string | undefined;
  readonly events: EventLog;
  readonly chooseModel?: (() => void) | undefined;
}

interface ContinuationBanner {
  readonly banner: BannerSpec | null;
  /** The chat takes no messages until its move has ended. */
  readonly switching: boolean;
}

async function tryAgain(chatId: string, engine: string | null | undefined): Promise<void> {
  // Awaited before the retry, so that an app listed as rate limited has its limit put in doubt
  // first.
  if (engine && findHarness(engine)?.routing_reason === "rate_limited") await doubtUsageLimit(engine);
  await retryChatContinuation(chatId);
}

/** What the chat says of its move to another AI app. */
export function useContinuationBanner(chatId: string, context: ChatContext): ContinuationBanner {
  const i18n = useI18n();
  const { harnesses } = useHarnesses();
  const { engines } = useSettings();
  const chat = useChatValue(chatId, ({ active_session_id, pending_continuation }) => ({
    active_session_id,
    pending_continuation,
  }));
  const known = useContinuation(chatId);
  // The hooks all stand above this return, as React needs the same calls on each render.
  if (!chat) return { banner: null, switching: false };
  const switching = blocksWork(chat, known);
  // An operation of an earlier session no longer concerns the chat, unless it still blocks work.
  const isOutdated = known?.operation && known.operation.session_id !== chat.active_session_id && !switching;
  const state = isOutdated ? null : known;
  // Where the state holds no selection, the start kept in the chat's own record tells what was
  // asked.
  const start = state?.selection ?? chat.pending_continuation?.start;
  const reason = (state?.operation ?? start)?.reason;
  // A manual move with a destination folder is about the folder, so it does not count as choosing
  // an app.
  const isChosen =
    reason === "manual" && state?.refusal !== "selection" && start?.destination_folder === undefined;
  const wanted = isChosen ? start?.harness : null;
  const { agent, engine } = context;
  const banner = continuationBanner(state, i18n.text, {
    ...context,
    ...(canRetryChatContinuation(chatId) && { retry: () => void tryAgain(chatId, start?.harness) }),
    canChoose: canChooseChatContinuation(chat, state),
    choice: engines,
    harnesses,
    choseApp: wanted && wanted !== engine && !lacksFolder(state) ? { wanted, current: engine } : null,
  });
  if (banner?.tone === "error") {
    // A missing folder gets its own banner, but only for a chat with a project and a retry to
    // offer; that same retry stays its main button.
    const project = lacksFolder(state) && start?.destination_folder === undefined && chatProject(chatId);
    if (project && banner.action) {
      const { action } = banner;
      const missing = folderMissingBanner(i18n.text, context.agent, chatId, project, action.onClick);
      return { banner: { ...missing, action }, switching };
    }
    const failure = state?.error ?? state?.operation?.failure;
    const limit = failure && limitOf(failure);
    const limited = limit && rateLimitFromError(limit, harnesses, "continuation");
    const isSameApp = wanted === engine;
    // The usage limit is told where no other app was chosen. After a failed switch from "claude"
    // to "codex", the banner about the switch stays.
    if (limited && (!wanted || isSameApp)) {
      const message = rateLimitMessage(i18n, agent, limited, "continue");
      return { banner: { ...banner, ...message, icon: "clock" }, switching };
    }
    const { code } = failure ?? {};
    // Past this point the wanted app is the chat's own, so it was the model that could not be
    // changed. Causes with a better explanation keep their banner.
    if (!isSameApp || lacksFolder(state) || code === "cwd_not_allowed" || APP_REFUSALS.has(code))
      return { banner, switching };
    const nameOf = (model: string | null | undefined) =>
      model ? modelName(engine, model) : i18n.text("engines.modelDefault");
    const title = i18n.text("chat.modelFailed.title", { model: nameOf(start?.model) });
    const detail = i18n.text("chat.modelFailed.body", { agent, current: nameOf(context.model) });
    return { banner: { ...banner, title, detail }, switching };
  }
  // For a move under way because of a usage limit, the events tell which app ran out; without such
  // a notice the plain progress banner shows.
  const reached = switching && reason === "quota" ? findRateLimitNotice(context.events) : null;
  // What the person chose to do shows with the coworker's work.
  if (!reached) return { banner: reason === "manual" ? null : banner, switching };
  // Named from the event and not from the context, whose app may differ by now.
  const limited = aiAppName(reached.payload.harness);
  const title = i18n.text("errors.engine.rateLimited.title", { engine: limited, agent });
  const detail = i18n.text("chat.continuation.progress.body");
  return { banner: { tone: "neutral", title, detail, icon: "clock" }, switching };
}

/**
 * Lets only no_harness_available through to rateLimitFromError, with empty details where the
 * failure has none.
 */
const limitOf = (failure: { readonly code: string; readonly details?: unknown }): RuntimeErrorData | null =>
  failure.code === "no_harness_available"
    ? { code: failure.code, message: "", details: (failure.details ?? {}) as Record<string, unknown> }
    : null;

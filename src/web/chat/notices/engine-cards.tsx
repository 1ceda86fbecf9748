import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useState } from "react";
import { featureOff } from "../../device/bridge";
import { useEngineInstallFinish } from "../../engines/actions/operations";
import { type SignInOffer, signInOffer } from "../../engines/actions/run-action";
import { detectLastLoginRequired, isLoginRequiredCode } from "../../engines/apps/login-detection";
import { aiAppName } from "../../engines/apps/names";
import { useEngineWatch } from "../../engines/apps/watch";
import { useStoreSelector } from "../../hooks/use-store";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { type EventLog, logReducer } from "../../stores/event-log";
import { useHarnesses } from "../../stores/harnesses";
import { settingsStore } from "../../stores/records";
import { tellsOutcome } from "../../stores/turn-ends";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";
import { Disclosure, RawText } from "../../ui/disclosure";
import type { RunCommand } from "../delivery/permission-reply";
import { sendAgainAsCommand } from "../delivery/resend";
import { claudeAccountMismatchBanner, commandErrorBanner } from "./command-error";
import { classifyEngineError, type EngineErrorClass } from "./engine-error";
import { chooseModelAction, openEngineAction } from "./engine-refusal";
import { copilotPolicyBanner } from "./policy-refusal";

// What a chat says when its AI app could not do the coworker's work.

export interface ChatNoticeInput {
  readonly chatId: string;
  /** The AI app. */
  readonly harness: string;
  /** The coworker's name. */
  readonly agent: string;
  /** Of the session that is active. */
  readonly events: EventLog;
  readonly status: Pick<SessionStatus, "engine_retry_seq" | "failure" | "unanswered"> | null;
  readonly failure: RuntimeErrorData | null;
  readonly running: boolean;
  readonly run: RunCommand;
  /** Opens the choice of the chat's AI app and model, where its screen has one. */
  readonly chooseModel: (() => void) | undefined;
}

type Retry = Pick<BannerAction, "onClick" | "disabled">;

/** One try at a time, until the coworker works again or the try has failed. Null where nothing can be tried. */
function useRetry({ chatId, events, status, run }: ChatNoticeInput, canResume: boolean): Retry | null {
  const moment = events.at(-1)?.seq ?? 0;
  const [triedAt, setTriedAt] = useState<number | null>(null);
  if (!canResume && !status?.unanswered?.length) return null;
  return {
    disabled: triedAt === moment,
    onClick() {
      setTriedAt(moment);
      sendAgainAsCommand(run, chatId, ({ ok }) => {
        if (!ok) setTriedAt(null);
      });
    },
  };
}

interface ErrorTexts {
  readonly title: MessageKey;
  readonly code: string;
  readonly detail: MessageKey;
}

const ENGINE_ERROR: ErrorTexts = {
  title: "chat.engineError.title",
  code: "engine.error",
  detail: "chat.engineError.body",
};

function engineErrorTexts({ kind, code, startReason, uncertain }: EngineErrorClass): ErrorTexts {
  if (code === "attachment_staging_failed")
    return {
      title: "errors.command.invalid_state.title",
      code,
      detail: "errors.command.attachmentStaging.body",
    };
  if (code === "harness_not_installed")
    return { title: `errors.command.${code}.title`, code, detail: `errors.command.${code}.body` };
  switch (kind) {
    case "featureUnavailable":
      return {
        title: "errors.command.harness_feature_unavailable.title",
        code: "harness_feature_unavailable",
        detail: "errors.command.harness_feature_unavailable.body",
      };
    case "startFailed":
      return {
        title: "chat.engineError.startTitle",
        code: "harness_error",
        detail:
          startReason === "claude_unknown_option"
            ? "chat.engineError.claudeUnknownOptionBody"
            : "chat.engineError.startBody",
      };
    case "cutOff":
      return {
        title: "chat.engineError.cutOffTitle",
        code: "engine.cut_off",
        detail: "chat.engineError.cutOffBody",
      };
    case "signInClash":
      return {
        title: "chat.engineError.clashTitle",
        code: "engine.sign_in_clash",
        detail: "chat.engineError.clashBody",
      };
    default:
      return uncertain ? { ...ENGINE_ERROR, detail: "chat.engineError.uncertainBody" } : ENGINE_ERROR;
  }
}

/** The AI app ended the last turn with an error. */
export function useEngineErrorCard(input: ChatNoticeInput): BannerSpec | null {
  const { chatId, harness, agent, events, status, running } = input;
  const { text } = useI18n();
  const error = running ? null : classifyEngineError(events);
  const retry = useRetry(input, error?.kind === "startFailed");
  if (!error) return null;
  if (error.kind === "claudeAccountMismatch") return claudeAccountMismatchBanner(text, chatId);
  if (error.managedMcpRefusal)
    return commandErrorBanner(
      text,
      { ...error.managedMcpRefusal, message: error.raw },
      { agent, phase: "start" },
    );

  const values = { agent, engine: aiAppName(harness) };
  if (error.kind === "modelRefused") {
    const key = "chat.engineError.modelRefusedTitle";
    const title = text(key, values);
    return {
      tone: "error",
      title,
      icon: "triangle-alert",
      retryable: false,
      report: { title, code: "unknown_model", key },
      ...(input.chooseModel && { action: chooseModelAction(text, input.chooseModel, "primary") }),
    };
  }
  const keys = engineErrorTexts(error);
  const title = text(keys.title, values);
  if (status?.engine_retry_seq === error.seq)
    return { tone: "neutral", title, detail: text("chat.engineError.clashWaiting"), icon: "clock" };
  const canRetry = error.kind !== "featureUnavailable" && !error.uncertain;
  const wayOut =
    error.code === "harness_not_installed" && !featureOff("engineSettings")
      ? openEngineAction(text, harness)
      : input.chooseModel && chooseModelAction(text, input.chooseModel, "secondary");
  return {
    tone: "error",
    title,
    detail: (
      <>
        {text(keys.detail, values)}
        <OwnWords raw={error.raw} text={text} />
      </>
    ),
    icon: "triangle-alert",
    report: { title, code: keys.code, key: keys.title },
    ...(canRetry && retry && { action: tryAgainAction(text, retry) }),
    ...(wayOut && { extra: wayOut }),
  };
}

const tryAgainAction = (text: I18n["text"], retry: Retry): BannerAction => ({
  label: text("common.tryAgain"),
  track: "common.tryAgain",
  variant: "primary",
  ...retry,
});

/** The person's organisation keeps GitHub Copilot from working with Mivo. */
export function usePolicyCard(input: ChatNoticeInput): BannerSpec | null {
  const { events, status, running, chooseModel } = input;
  const { text } = useI18n();
  if (running) return null;
  const isBlocked =
    status?.failure?.reason === "copilot_mcp_policy_blocked" ||
    classifyEngineError(events)?.kind === "policyBlocked";
  return isBlocked ? copilotPolicyBanner(text, chooseModel) : null;
}

interface EngineSignIn {
  readonly signedOut: boolean;
  /**
   * The app itself says so when it is asked. Otherwise only another try tells whether it has its sign-in again: some know
   * nothing of one that has run out, or have one for each provider.
   */
  readonly knowsIt: boolean;
  /** The Runtime did not even take the message. */
  readonly refused: boolean;
  /** What the AI app said; "" for nothing. */
  readonly raw: string;
  /** The last turn failed for want of it, whatever holds by now. */
  readonly turnFailed: boolean;
  readonly loggingIn: boolean;
  /** Null where the app is none that the person signs in to. */
  readonly offer: SignInOffer | null;
}

const lastEndOf = logReducer<number | undefined>(undefined, (known, event) =>
  tellsOutcome(event) ? event.seq : known,
);

/** Whether the chat's AI app lacks its sign-in, by what it said last and by the list of AI apps. */
export function useEngineSignIn({
  harness,
  events,
  failure,
}: Pick<ChatNoticeInput, "harness" | "events" | "failure">): EngineSignIn {
  const { harnesses } = useHarnesses();
  const isLoggingIn = useEngineInstallFinish().get(harness)?.state === "loggingIn";
  const signedInAt = useStoreSelector(settingsStore, (settings) => settings?.signed_in_at?.[harness] ?? 0);
  const app = harnesses.find(({ id }) => id === harness);
  const isAdded = app?.added !== false;
  const refused = isLoginRequiredCode(failure?.code);
  const missing = detectLastLoginRequired(events);
  const failedNow = isAdded && (refused || (missing !== null && missing.at > signedInAt));
  const isListed = app !== undefined && (app.routing_reason === "not_logged_in" || app.logged_in === false);
  const signedOut = isAdded && (failedNow || isListed);
  const lastEnd = lastEndOf(events);
  useEngineWatch(signedOut ? harness : null, lastEnd);
  const engine = EngineIdSchema.safeParse(harness).data;
  return {
    signedOut,
    knowsIt: isListed,
    refused,
    raw: (refused ? failure?.message : missing?.raw) ?? "",
    turnFailed: isAdded && missing !== null,
    loggingIn: isLoggingIn,
    offer: engine && isAdded ? signInOffer(engine) : null,
  };
}

/** The AI app needs the person's sign-in before the coworker can go on, or has it again since it failed. */
export function useSignedOutCard(input: ChatNoticeInput): BannerSpec | null {
  const { harness, agent, running } = input;
  const { text } = useI18n();
  const { signedOut, knowsIt, refused, raw, turnFailed, loggingIn, offer } = useEngineSignIn(input);
  const retry = useRetry(input, false);
  const concernsChat = signedOut || turnFailed;
  if (!concernsChat || !offer || (running && !refused)) return null;
  const values = { agent, engine: aiAppName(harness) };
  const again: BannerAction | null =
    retry && !refused
      ? {
          label: text("engines.signedOut.retry"),
          track: "engines.signedOut.retry",
          variant: signedOut ? "secondary" : "primary",
          onClick: retry.onClick,
          disabled: knowsIt || retry.disabled === true,
        }
      : null;
  if (!signedOut)
    return (
      again && {
        tone: "error",
        title: text("engines.signedOut.backTitle", values),
        detail: text("engines.signedOut.backBody", values),
        icon: "triangle-alert",
        action: again,
      }
    );
  const canSignIn = !featureOff("engineSetup");
  const signIn = loggingIn ? "engines.signedOut.waiting" : offer.label;
  return {
    tone: "error",
    title: text("engines.signedOut.title", values),
    detail: (
      <>
        {canSignIn && text("engines.signedOut.body", values)}
        <OwnWords raw={raw} text={text} />
      </>
    ),
    icon: "triangle-alert",
    ...(canSignIn && {
      action: {
        label: text(signIn),
        track: offer.label,
        variant: "primary",
        disabled: loggingIn,
        onClick: offer.start,
      },
    }),
    ...(again && { extra: again }),
  };
}

/** What the AI app said, for whoever wants to know more; nothing where it said nothing. */
function OwnWords({ raw, text }: { readonly raw: string; readonly text: I18n["text"] }) {
  if (raw === "") return null;
  return (
    <Disclosure
      label={(expanded) => text(expanded ? "engines.signedOut.hideDetails" : "engines.signedOut.showDetails")}
    >
      <RawText text={raw} />
    </Disclosure>
  );
}

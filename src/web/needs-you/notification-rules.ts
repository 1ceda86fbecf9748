import type { SessionState } from "@mivo/shared/runtime/enums";
import { isRestartMessage } from "../stores/session-status";

const english = {
  "notifications.approval.title": "{agent} needs your OK",
  "notifications.result.title": "{agent} finished a scheduled task ✅",
  "notifications.stopped.title": "{agent} stopped before finishing",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} didn’t find anything new to keep} one {{agent} learned one thing} other {{agent} learned # things}}",
  "needsYou.title": "Needs you",
  "needsYou.item.learningFrom": "{agent} is learning from “{chat}”",
  "needsYou.item.learningFromScheduledRun": "{agent} is learning from a scheduled run",
  "change.kind": "Ask to change",
} as const;

const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "notifications.approval.title": "{agent} venter på ditt ja",
  "notifications.result.title": "{agent} er ferdig med en planlagt oppgave ✅",
  "notifications.stopped.title": "{agent} stoppet før oppgaven var ferdig",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} fant ikke noe nytt å ta vare på} one {{agent} lærte én ting} other {{agent} lærte # ting}}",
  "needsYou.title": "Trenger deg",
  "needsYou.item.learningFrom": "{agent} lærer av «{chat}»",
  "needsYou.item.learningFromScheduledRun": "{agent} lærer av en planlagt kjøring",
  "change.kind": "Be om endring",
};

const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "notifications.approval.title": "{agent} precisa do seu OK",
  "notifications.result.title": "{agent} concluiu uma tarefa agendada ✅",
  "notifications.stopped.title": "{agent} parou antes de terminar",
  "chat.learning.learned":
    "{count, plural, =0 {{agent} não encontrou nada novo para guardar} one {{agent} aprendeu uma coisa} other {{agent} aprendeu # coisas}}",
  "needsYou.title": "Precisa de você",
  "needsYou.item.learningFrom": "{agent} está aprendendo com “{chat}”",
  "needsYou.item.learningFromScheduledRun": "{agent} está aprendendo com uma execução agendada",
  "change.kind": "Pedir mudança",
};

export const NOTIFICATION_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };

/** A notification's title; its body is the chat's title. */
export const NOTIFICATION_TITLE_KEYS = {
  approval: "notifications.approval.title",
  result: "notifications.result.title",
  stopped: "notifications.stopped.title",
} as const satisfies Readonly<Record<string, keyof typeof english>>;

/** What a chat was before is undefined when the page sees it for the first time; that never notifies. */
export type NotificationCandidate =
  | {
      readonly kind: "approval";
      readonly askedAt: number;
      readonly observingFrom: number;
      readonly eligible: boolean;
    }
  | {
      readonly kind: "stopped";
      readonly previouslyStopped: boolean | undefined;
      readonly stopped: boolean;
    }
  | {
      readonly kind: "result";
      /** Also true for a trained task that the person ran by hand. */
      readonly scheduled: boolean;
      readonly previouslyDone: boolean | undefined;
      readonly state: SessionState;
    };

export function shouldNotify(candidate: NotificationCandidate): boolean {
  switch (candidate.kind) {
    case "approval":
      return candidate.eligible && candidate.askedAt >= candidate.observingFrom;
    case "stopped":
      return candidate.previouslyStopped === false && candidate.stopped;
    case "result":
      return candidate.scheduled && candidate.previouslyDone === false && candidate.state === "done";
  }
}

export function learningTitleKey(fromScheduledRun: boolean) {
  return fromScheduledRun ? "needsYou.item.learningFromScheduledRun" : "needsYou.item.learningFrom";
}

/** A session that failed because the Runtime restarted has only paused. */
export function isStoppedFailure(state: SessionState, lastErrorMessage: string | undefined): boolean {
  return state === "failed" && !isRestartMessage(lastErrorMessage);
}

/** How long a coworker may take to answer its own helper before the person is asked. */
export const HELPER_REQUEST_GRACE_MS = 60_000;

export interface HelperRequest {
  /** A question to the person rather than a permission that the coworker could give. */
  readonly isQuestion: boolean;
  readonly leadState: SessionState;
  /** The lead's turn was done or interrupted at or after the request. */
  readonly leadEndedSince: boolean;
  readonly askedAt: number;
}

export function showHelperRequest(request: HelperRequest, now: number): boolean {
  return (
    request.isQuestion ||
    request.leadState !== "running" ||
    request.leadEndedSince ||
    now >= request.askedAt + HELPER_REQUEST_GRACE_MS
  );
}

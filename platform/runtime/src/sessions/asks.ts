import type { SessionMode } from "@mivo/shared/runtime/enums";
import type { NormalisedEvent, PermissionRequestPayload } from "@mivo/shared/runtime/events";
import { newUuidV7 } from "@mivo/shared/runtime/ids";
import {
  type QuestionAnswers,
  type QuestionPayload,
  type QuestionReply,
  validQuestionAnswers,
} from "@mivo/shared/runtime/questions";
import type { AgentQuestions, PermissionDecision, PermissionQuestion } from "../harness/agent";
import { refuse } from "../tools/tool";
import type { PermissionReply } from "./sessions";
import type { SessionStore } from "./store";

const QUESTION_OPEN_MS = 24 * 60 * 60_000;

/** Stores the events together with the change, then tells of both. */
export type Record = (events: readonly NormalisedEvent[], change?: () => void) => void;

/** What a session waits for the person to decide or to answer. */
export function createAsks(id: string, store: SessionStore, record: Record, now: () => number) {
  const permissions = new Map<
    string,
    { readonly request: PermissionRequestPayload; settle(decision: PermissionDecision): void }
  >();
  const questions = new Map<
    string,
    {
      readonly request: QuestionPayload;
      settle(answers: QuestionAnswers | null): void;
      timer: NodeJS.Timeout;
    }
  >();

  function closeQuestion(request_id: string, state: "expired" | "cancelled"): void {
    const open = questions.get(request_id);
    if (!open) return;
    questions.delete(request_id);
    clearTimeout(open.timer);
    record([{ type: "question_resolved", payload: { request_id, state, answers: null } }], () =>
      store.settleQuestion(request_id, state, null),
    );
    open.settle(null);
  }

  return {
    /** The oldest of each kind; the next one follows once it is settled. */
    permission: () => permissions.values().next().value?.request ?? null,
    question: () => questions.values().next().value?.request ?? null,

    askPermission(asked: PermissionQuestion, mode: SessionMode): Promise<PermissionDecision> {
      const request_id = `req_${newUuidV7(now())}`;
      const request: PermissionRequestPayload = { request_id, ...asked, origin: "engine", mode };
      return new Promise((settle) => {
        permissions.set(request_id, { request, settle });
        record([{ type: "permission_request", payload: request }], () =>
          store.askPermission(id, request_id, request),
        );
      });
    },
    answerPermission({ request_id, decision, instead }: PermissionReply): void {
      const open = permissions.get(request_id);
      if (!open) refuse("permission_not_found", "The request is not open any more", { request_id });
      permissions.delete(request_id);
      record(
        [
          {
            type: "permission_resolved",
            payload: { request_id, decision, instead: instead ?? null, by: "user" },
          },
        ],
        () => store.decidePermission(request_id, decision),
      );
      open.settle(decision);
    },

    askQuestion(asked: AgentQuestions): Promise<QuestionAnswers | null> {
      const request_id = `req_${newUuidV7(now())}`;
      const request: QuestionPayload = { request_id, ...asked, expires_at: now() + QUESTION_OPEN_MS };
      return new Promise((settle) => {
        const timer = setTimeout(() => closeQuestion(request_id, "expired"), QUESTION_OPEN_MS);
        questions.set(request_id, { request, settle, timer });
        record([{ type: "question", payload: request }], () => store.askQuestion(id, request_id, request));
      });
    },
    answerQuestion({ request_id, answers }: QuestionReply): void {
      const open = questions.get(request_id);
      if (!open) refuse("invalid_state", "The question is not open any more", { request_id });
      if (!validQuestionAnswers(open.request, answers)) {
        refuse("invalid_params", "The answers do not fit the questions", { request_id });
      }
      questions.delete(request_id);
      clearTimeout(open.timer);
      const kept = withoutSecrets(open.request, answers);
      record([{ type: "question_resolved", payload: { request_id, state: "answered", answers: kept } }], () =>
        store.settleQuestion(request_id, "answered", kept),
      );
      open.settle(answers);
    },

    /** The turn that asked is over. */
    cancelAll(): void {
      for (const [request_id, { settle }] of permissions) {
        permissions.delete(request_id);
        record([cancelledPermission(request_id)], () => store.decidePermission(request_id, "expired"));
        settle("cancelled");
      }
      for (const request_id of questions.keys()) closeQuestion(request_id, "cancelled");
    },
  };
}

export const cancelledPermission = (request_id: string): NormalisedEvent => ({
  type: "permission_resolved",
  payload: { request_id, decision: "deny", instead: null, by: "cancel" },
});

/** What was typed into a masked field goes to the AI app and nowhere else. */
function withoutSecrets({ questions }: QuestionPayload, answers: QuestionAnswers): QuestionAnswers {
  const hidden = new Set(questions.filter(({ secret }) => secret).map(({ id }) => id));
  return Object.fromEntries(
    Object.entries(answers).map(([id, given]) => [id, hidden.has(id) ? given.map(() => "•••") : given]),
  );
}

import { reportHandledError } from "@mivo/shared/report/handled";
import {
  type Question,
  type QuestionAnswers,
  validQuestionAnswers,
} from "@mivo/shared/runtime/protocol/questions";
import { useEffect, useRef, useState } from "react";
import type { I18n } from "../../../i18n/use-i18n";
import { Button } from "../../../ui/button";
import { focusElement } from "../../../ui/focus";
import { useErrorToast } from "../../../ui/toasts";
import { sendQuestionReply } from "../../delivery/question-reply";
import {
  answerSummary,
  focusQuestionField,
  isValidSingleAnswer,
  ownValue,
  questionErrorKey,
} from "../../wording/questions";
import type { NativeQuestion } from "../model/model";
import { keepForm, unsentForm } from "../unsent-answers";
import * as drafts from "./answers";
import { QuestionOptions } from "./options";
import { GivenAnswer, QuestionHeading } from "./parts";

type Text = I18n["text"];

export interface QuestionFlowProps {
  readonly native: NativeQuestion;
  readonly agent: string;
  readonly text: Text;
  readonly disabled: boolean;
  /** How many requests follow this one. */
  readonly waiting: number;
}

interface Position {
  /** As many as there are questions: the person looks over their answers. */
  readonly index: number;
  /** Where the focus goes once it is drawn. */
  readonly focus: "heading" | "answer" | null;
}

type Sending = "idle" | "sending" | "confirmed" | "refused";

/** Questions that wait for the person: several come one at a time, with a look over the answers at the end. */
export function QuestionFlow({ native, agent, text, disabled, waiting }: QuestionFlowProps) {
  const { sessionId, request, resolution, browserChoices } = native;
  const { questions, request_id: requestId } = request;
  const card = useRef<HTMLElement>(null);
  const [draft, setDraft] = useState(() => unsentForm(requestId, questions));
  const [position, setPosition] = useState<Position>({ index: 0, focus: null });
  const [sending, setSending] = useState<Sending>("idle");
  /** Why the answers did not arrive. */
  const [failure, setFailure] = useState<string | null>(null);

  useEffect(() => {
    if (position.focus === "heading")
      focusElement(card.current?.querySelector<HTMLElement>("[data-step-heading]"));
    if (position.focus === "answer") focusQuestionField(card.current);
  }, [position]);

  const isPending = resolution === null;
  const isStepping = isPending && questions.length > 1;
  const isReview = isStepping && position.index === questions.length;
  const current = isStepping ? questions[position.index] : undefined;
  const answers = drafts.draftAnswers(draft, questions);
  const locked = disabled || sending !== "idle";
  const goTo = (index: number, focus: Position["focus"] = "heading") => setPosition({ index, focus });

  function change(next: typeof draft) {
    setDraft(next);
    keepForm(requestId, drafts.withoutSecrets(next, questions));
  }

  async function send() {
    setSending("sending");
    setFailure(null);
    setDraft((before) => drafts.withoutSecrets(before, questions));
    const code = await replyCode(sessionId, requestId, answers);
    setSending(code === null ? "confirmed" : code === "invalid_state" ? "refused" : "idle");
    if (code !== "invalid_state") setFailure(code);
  }

  function submit() {
    if (locked || !isPending) return;
    if (validQuestionAnswers(request, answers)) return void send();
    const missing = questions.findIndex((question) => !isValidSingleAnswer(request, question, answers));
    if (isStepping && missing !== -1) goTo(missing, "answer");
    else focusQuestionField(card.current);
  }
  useErrorToast(
    isPending && failure,
    { key: "errors.command.invalid_params.title", values: { agent } },
    {
      key: `question:${sessionId}:${requestId}`,
      ...(failure !== null && { detail: { key: questionErrorKey(failure) }, report: { code: failure } }),
      retry: submit,
    },
  );

  const summaryOf = (question: Question, given: QuestionAnswers) => {
    const own = ownValue(given, question.id);
    return own && own.length > 0 ? answerSummary(question, own, text, browserChoices) : null;
  };
  const heading = isReview
    ? "chat.question.review"
    : resolution?.state === "answered"
      ? "chat.question.answered"
      : "chat.question.title";

  return (
    <section
      ref={card}
      aria-label={text("chat.question.title")}
      aria-busy={sending === "sending"}
      className={`flex flex-col gap-space-12 rounded-lg border px-space-16 py-space-14 ${isPending ? "border-accent bg-accent-soft" : "border-subtle bg-surface"}`}
    >
      <QuestionHeading answered={resolution?.state === "answered"}>
        <span {...(isReview && { "data-step-heading": "", tabIndex: -1 })} className="outline-none">
          {text(heading)}
        </span>
        {current && (
          <span className="ml-auto text-caption leading-[1lh]">
            {text("chat.question.step", { index: position.index + 1, count: questions.length })}
          </span>
        )}
      </QuestionHeading>

      {isReview && (
        <AnsweredQuestions
          questions={questions}
          text={text}
          disabled={locked}
          answer={(question) => summaryOf(question, answers)}
          onChange={(index) => goTo(index)}
        />
      )}
      {resolution?.state === "answered" &&
        questions.map((question) => {
          const given = summaryOf(question, resolution.answers);
          return given !== null && <GivenAnswer key={question.id} question={question.text} answer={given} />;
        })}
      {!isReview &&
        resolution?.state !== "answered" &&
        (current ? [current] : questions).map((question) => (
          <QuestionOptions
            key={question.id}
            question={question}
            stepped={isStepping}
            browserChoices={browserChoices}
            text={text}
            disabled={locked || !isPending}
            selected={drafts.selectedOf(draft, question)}
            other={draft.other.has(question.id)}
            free={draft.typed.get(question.id) ?? ""}
            onSelect={(label) => change(drafts.chooseOption(draft, question, label))}
            onOther={() => change(drafts.toggleOther(draft, question))}
            onFree={(typed) => change(drafts.typeAnswer(draft, question, typed))}
          />
        ))}

      {resolution && resolution.state !== "answered" && (
        <Status>
          {text(resolution.state === "expired" ? "chat.question.expired" : "chat.question.cancelled")}
        </Status>
      )}
      {isPending && sending === "refused" && <Status>{text("chat.question.unavailable")}</Status>}
      {isPending && sending === "confirmed" && <Status>{text("chat.question.confirming")}</Status>}
      {isPending && sending !== "confirmed" && (
        <div className="flex flex-wrap items-center gap-space-8">
          {isStepping && position.index > 0 && (
            <Button
              variant="secondary"
              track="chat.question.back"
              disabled={locked}
              onClick={() => goTo(position.index - 1)}
            >
              {text("chat.question.back")}
            </Button>
          )}
          {current ? (
            <Button
              variant="primary"
              track="chat.question.next"
              disabled={locked || !isValidSingleAnswer(request, current, answers)}
              onClick={() => goTo(position.index + 1)}
            >
              {text("chat.question.next")}
            </Button>
          ) : (
            <Button
              variant="primary"
              track="chat.question.send"
              busy={sending === "sending"}
              disabled={locked || !validQuestionAnswers(request, answers)}
              onClick={submit}
            >
              {text(sending === "sending" ? "chat.question.sending" : "chat.question.send")}
            </Button>
          )}
          {waiting > 0 && <Status>{text("chat.permission.waiting", { count: waiting })}</Status>}
        </div>
      )}
    </section>
  );
}

function Status({ children }: { readonly children: string }) {
  return (
    <p role="status" className="text-caption text-secondary">
      {children}
    </p>
  );
}

async function replyCode(
  sessionId: string,
  requestId: string,
  answers: QuestionAnswers,
): Promise<string | null> {
  try {
    return await sendQuestionReply(sessionId, requestId, answers);
  } catch (failure) {
    reportHandledError(failure, { site: "runtime.send", sessionId, code: "internal_error" });
    return "internal_error";
  }
}

interface AnsweredQuestionsProps {
  readonly questions: readonly Question[];
  readonly text: Text;
  readonly disabled: boolean;
  /** The answer to show; null: none was given. */
  readonly answer: (question: Question) => string | null;
  readonly onChange: (index: number) => void;
}

/** The answers to look over before they are sent. */
export function AnsweredQuestions({ questions, text, disabled, answer, onChange }: AnsweredQuestionsProps) {
  return (
    <ul className="flex flex-col gap-space-12">
      {questions.map((question, index) => {
        const given = answer(question);
        return (
          <li key={question.id} className="flex items-start gap-space-12">
            <div className="min-w-0 flex-1">
              <p className="wrap-anywhere text-secondary text-small">{question.text}</p>
              {given !== null && (
                <p data-private="true" className="wrap-anywhere whitespace-pre-wrap">
                  {given}
                </p>
              )}
            </div>
            <Button
              variant="ghost"
              size="sm"
              track="chat.question.change"
              disabled={disabled}
              label={text("chat.question.changeLabel", { question: question.text })}
              onClick={() => onChange(index)}
            >
              {text("chat.question.change")}
            </Button>
          </li>
        );
      })}
    </ul>
  );
}

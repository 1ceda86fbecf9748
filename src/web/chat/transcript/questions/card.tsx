import type { I18n } from "../../../i18n/use-i18n";
import { useTablesLoaded } from "../../../stores/loaded";
import { askUserQuestionAnswers, type EngineQuestion } from "../model/engine-questions";
import { QuestionFlow, type QuestionFlowProps } from "./flow";
import { GivenAnswer, QuestionHeading } from "./parts";

type Text = I18n["text"];

interface EngineCardProps {
  readonly questions: readonly EngineQuestion[];
  readonly result?: string | null;
  readonly failed?: boolean;
  /** Nobody waits for an answer any more. */
  readonly closed: boolean;
  readonly text: Text;
}

/** Questions of a coworker: to answer here, or those that an AI app asks in its own way, to read. */
export function QuestionCard(props: QuestionFlowProps | EngineCardProps) {
  const isKnown = useTablesLoaded(["drafts"]);
  if (!("native" in props)) return <EngineQuestions {...props} />;
  const { sessionId, request, resolution } = props.native;
  // What became of the request starts the form anew, and so does what an earlier page left of its answers.
  return (
    <QuestionFlow key={`${sessionId} ${request.request_id} ${resolution?.state} ${isKnown}`} {...props} />
  );
}

function EngineQuestions({ questions, result = null, failed = false, closed, text }: EngineCardProps) {
  const answers = askUserQuestionAnswers(questions, result, failed);
  return (
    <section
      aria-label={text("chat.question.title")}
      className="flex flex-col gap-space-12 rounded-lg border border-subtle bg-surface px-space-16 py-space-14"
    >
      <QuestionHeading answered={answers !== null}>
        {text(answers ? "chat.question.answered" : "chat.question.title")}
      </QuestionHeading>
      {questions.map((question, index) =>
        answers ? (
          <GivenAnswer key={question.question} question={question.question} answer={answers[index] ?? ""} />
        ) : (
          <QuestionView key={question.question} question={question} text={text} />
        ),
      )}
      {!answers && (
        <p role="status" className="text-caption text-secondary">
          {text(closed ? "chat.question.closed" : "chat.question.replyHint")}
        </p>
      )}
    </section>
  );
}

/** One question of an AI app, to read. */
export function QuestionView({ question, text }: { readonly question: EngineQuestion; readonly text: Text }) {
  const { header, question: words, options, multiSelect } = question;
  return (
    <div className="flex flex-col gap-space-6">
      <div>
        <p className="text-caption text-secondary">{header}</p>
        <p className="wrap-anywhere font-semibold">{words}</p>
        <p className="text-caption text-secondary">
          {text(multiSelect ? "chat.question.multiple" : "chat.question.single")}
        </p>
      </div>
      <ul className="flex flex-col gap-space-6 text-small">
        {options.map(({ label, description }) => (
          <li key={label} className="wrap-anywhere border-strong border-l-2 pl-space-12">
            {label}
            {description !== "" && <p className="text-secondary">{description}</p>}
          </li>
        ))}
      </ul>
    </div>
  );
}

/*
 * Draws whole conversations from scripted steps, followed by single pieces that are hard to reach
 * through a script. The steps get their times in morningEvents, become input in chatOf and a model
 * in buildTranscript, and Turns draws that model turn by turn. The models are built once, when the
 * module loads. A held message, a question card, a long helper task and the status lines get
 * hand-made data instead.
 */
import { ModelRetryCountdown } from "../chat/notices/working-indicator";
import { DeliveredMessage } from "../chat/transcript/delivered-message";
import { HelperTaskText } from "../chat/transcript/helper-card";
import { buildTranscript, type TranscriptModel } from "../chat/transcript/model/model";
import { QuestionCard } from "../chat/transcript/questions/card";
import { StartingIndicator, TypingIndicator } from "../chat/transcript/status-lines";
import { useI18n } from "../i18n/use-i18n";
import {
  answer,
  ask,
  call,
  delivery,
  done,
  result,
  SESSION,
  type Step,
  said,
  stopped,
  text,
  uuid,
} from "../stores/sample-session";
import { LongTranscript } from "./long-transcript";
import { chatOf, MORNING, morningEvents } from "./sample-chat";
import { SampleTurn, useItemContext } from "./sample-turn";
import { Section } from "./specimens";

/**
 * Takes the number of the request that is open, if there is one, and writes its id: 3 becomes req_
 * followed by uuid(3). The comparison is with undefined, so 0 would count as a number too.
 * openRequestId comes after the spread, so it replaces one that chatOf may bring.
 */
const modelOf = (steps: readonly Step[], open?: number): TranscriptModel =>
  buildTranscript({
    ...chatOf(morningEvents(steps)),
    openRequestId: open === undefined ? null : `req_${uuid(open)}`,
  });

const FILE = "/home/ana/Reports/Summary of the third quarter.md";

/**
 * Two turns, the first ended by done and the second by stopped. A call and its result share a
 * letter, a request and its answer share a number. The first turn has an edit that was allowed;
 * the second has a refusal with a reason, a call that failed, and call f, which has no result when
 * the stop comes. The figures in the texts belong together: 12 and 4 returns make 16, and with 214
 * orders that makes 230. Change one and the others must follow.
 */
const FINISHED = modelOf([
  said(
    "Can you check last quarter’s numbers before I send them to the board?\n\nThe draft is at https://example.com/drafts/q3.",
    1,
  ),
  text("I’ll compare the two reports first."),
  call("a", "Read", { file_path: FILE }),
  result("a"),
  call("b", "Read", { file_path: "/home/ana/Reports/finance-q3.xlsx" }),
  result("b"),
  call("c", "Bash", { command: "python compare.py --quarter 3" }),
  result("c", "214 orders differ\n16 returns are missing"),
  text(
    "The sales report counts an order when it is **placed**, the finance report when it is **paid**. That explains 214 of the 230 missing orders:\n\n- 12 returns in Bergen\n- 4 returns from the web\n\nI’ll use the paid date in the summary.",
  ),
  ask(1, "Edit", {
    file_path: FILE,
    old_string: "We sold 1,102 units.",
    new_string: "We sold 1,204 units.",
  }),
  call("d", "Edit", {
    file_path: FILE,
    old_string: "We sold 1,102 units.",
    new_string: "We sold 1,204 units.",
  }),
  answer(1, "allow"),
  result("d"),
  text("Done. The summary now says 1,204 units, and both reports agree."),
  done,
  said("> both reports agree\n\nGreat, send it to Bo then.", 2),
  ask(2, "mcp__gmail__send_email", { to: "bo@example.com", subject: "Q3" }),
  answer(2, "deny", "Write a draft first, I want to read it."),
  call("e", "mcp__gmail__create_draft", { to: "bo@example.com", subject: "Q3" }),
  result("e", "The mailbox is full", true),
  call("f", "WebFetch", { url: "https://status.example.com" }),
  stopped,
]);

/**
 * A turn still under way: it has no done, and calls i and j have no result. Requests 3 and 4 both
 * lack an answer, and the 3 at the end makes the first of them the open one. Message 4 is sent in
 * the middle of the turn, and the delivery step with the same number marks it as read. Its time is
 * given by hand on the events' clock: 200 seconds after MORNING, as much as ten steps of seq.
 */
const WORKING = modelOf(
  [
    said("Clean up the old exports, please.", 3),
    text("I found 12 exports from last year."),
    call("g", "Read", { file_path: FILE }),
    result("g"),
    call("h", "Glob", { pattern: "exports/*" }),
    result("h"),
    call("i", "Task", {
      description: "Compare the exports with the archive",
      prompt: "Compare",
      subagent_type: "general-purpose",
    }),
    said("Keep the one from December.", 4, { in_turn: true }),
    delivery(4, "read", MORNING + 200_000),
    text("I’ll keep that one. The others are in the archive already, so they can go."),
    call("j", "Bash", { command: "rm -r exports/2025-0*" }),
    ask(3, "Bash", { command: "rm -r exports/2025-0*" }),
    ask(4, "Read", { file_path: "/etc/hosts" }),
  ],
  3,
);

/**
 * Call k has its result and call l has none, so the turn ends on a command that is still running.
 * No request is open here.
 */
const RUNNING = modelOf([
  said("And the newsletter?", 5),
  call("k", "Read", { file_path: FILE }),
  result("k"),
  call("l", "Bash", { command: "npm run build" }),
]);

/**
 * The two questions differ in what they allow. The first takes one option or free text and must be
 * answered; the second takes up to two options, no free text, and may be skipped. Number 9 keeps
 * the request's id apart from those of the requests above, which use 1 to 4.
 */
const QUESTIONS = {
  sessionId: SESSION,
  resolution: null,
  request: {
    request_id: `req_${uuid(9)}`,
    expires_at: MORNING,
    limits: { max_questions: null, max_options: null },
    questions: [
      {
        id: "date",
        header: null,
        text: "Which date should the summary use?",
        options: [
          { label: "Paid", description: "What the auditors look at" },
          { label: "Placed", description: null },
        ],
        multi_select: false,
        allow_free_text: true,
        required: true,
        secret: false,
        limits: { min_selections: null, max_selections: null, min_length: null, max_length: null },
      },
      {
        id: "teams",
        header: null,
        text: "Who should hear about it?",
        options: [
          { label: "Sales", description: null },
          { label: "Finance", description: null },
        ],
        multi_select: true,
        allow_free_text: false,
        required: false,
        secret: false,
        limits: { min_selections: null, max_selections: 2, min_length: null, max_length: null },
      },
    ],
  },
};

/**
 * All turns of a model share one context, so running holds for the finished turns among them too.
 * The index can be the key only because the models are constants.
 */
function Turns({ model, running = false }: { readonly model: TranscriptModel; readonly running?: boolean }) {
  const items = useItemContext(running);
  return model.turns.map((turn, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the turns never change here.
    <SampleTurn key={index} turn={turn} items={items} />
  ));
}

/**
 * The time is reckoned once, when the module loads, and not when the piece is drawn: ten seconds
 * after loading, 32 of the 42 seconds are left. "as const" covers the fixed part, so that the
 * reason keeps its literal type.
 */
const RETRY = {
  ...({ reason: "rate_limited", attempt: 3, provider: null } as const),
  nextRetryAt: Date.now() + 42_000,
};

/** A conversation with a coworker, in every state of its pieces. */
export function TranscriptSpecimens() {
  // The pieces below take these two directly, as they are drawn without the context that Turns
  // makes.
  const { text, formatTime } = useI18n();
  // "as const" keeps the state and the reason as literals instead of plain strings.
  const waiting = {
    id: 7,
    text: "Then write to both teams.",
    delivery: { key: uuid(7), state: "held", reason: "waiting_for_turn_end" },
  } as const;
  return (
    <Section title="Transcript">
      <div className="flex max-w-measure flex-col gap-space-16">
        <Turns model={FINISHED} />
        <Turns model={WORKING} running />
        <Turns model={RUNNING} running />
        <DeliveredMessage
          message={waiting}
          running
          agent="Ana"
          text={text}
          formatTime={formatTime}
          locked={false}
          onCancel={async () => {}}
        />
        <QuestionCard native={QUESTIONS} agent="Ana" text={text} disabled={false} waiting={1} />
        <HelperTaskText task={"Compare the exports with the archive.\n\n".repeat(9)} text={text} />
        <StartingIndicator active />
        <ModelRetryCountdown retry={RETRY} app="Claude" action={null} />
        <TypingIndicator label={text("chat.working", { agent: "Ana" })} />
      </div>
      <LongTranscript />
    </Section>
  );
}

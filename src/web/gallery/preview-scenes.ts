import type { Chat } from "@mivo/shared/records/chat";
import { ChatSchema } from "@mivo/shared/records/chat";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import type { ReadMessage } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { coworker, project, sessionId, status } from "../needs-you/sample-board";
import type { TextDelta } from "../stores/live-text";
import type { RecordRow } from "../stores/records";
import {
  answer,
  ask,
  call,
  done,
  eventsOf,
  failed,
  result,
  type Step,
  said,
  text,
  textId,
  uuid,
} from "../stores/sample-session";

/** A chat in a fixed state, with all that its screen reads. */
export interface ChatPreview {
  readonly sessionId: string;
  readonly projects: readonly RecordRow<"projects">[];
  readonly coworkers: readonly RecordRow<"coworkers">[];
  readonly chats: readonly RecordRow<"chats">[];
  readonly statuses: readonly SessionStatus[];
  readonly logs: ReadonlyMap<string, readonly SessionEvent[]>;
  /** What the coworker writes just now. */
  readonly streamed: readonly TextDelta[];
  /** What coworkers wrote to each other. */
  readonly mail: readonly ReadMessage[];
  /** Messages of the person that still wait. */
  readonly queued: readonly string[];
  readonly models: ModelsOutput | null;
  /** What the person has pressed, as a selector. */
  readonly pressed: string | null;
}

const MAIN = sessionId(1);
const HELPER = sessionId(2);
const TEAMMATE = sessionId(3);
const PROJECT = project(uuid(80), "Website");
const COWORKERS = [coworker(uuid(81), "Ana"), coworker(uuid(82), "Bo")];
const FOLDER = "/home/ana/Reports";

const chatRow = (id: string, fields: Partial<Chat> = {}): RecordRow<"chats"> => ({
  id,
  value: ChatSchema.parse({
    version: 1,
    organization_id: null,
    user_id: null,
    pending_continuation: null,
    active_session_id: id,
    session_ids: [id],
    coworker_id: uuid(81),
    project_id: null,
    thread_id: null,
    title: "Report for the second quarter",
    archived: false,
    folder: FOLDER,
    last_read_at: Date.now(),
    ...fields,
  }),
});

type Fields = Partial<Omit<ChatPreview, "logs">> & {
  readonly steps: readonly Step[];
  readonly main?: Partial<SessionStatus>;
  readonly others?: readonly SessionStatus[];
  readonly helper?: { readonly steps: readonly Step[]; readonly status?: Partial<SessionStatus> };
};

/** Fills in what most scenes have in common. */
function chatPreview({ steps, main, helper, others = [], ...fields }: Fields): ChatPreview {
  const log = (own: readonly Step[]) => eventsOf(own).map((event) => ({ ...event, at: START + event.seq }));
  const common = { cwd: FOLDER, started_at: START, last_event_at: START + steps.length + 1 };
  return {
    sessionId: MAIN,
    projects: [PROJECT],
    coworkers: COWORKERS,
    chats: [chatRow(MAIN)],
    streamed: [],
    mail: [],
    queued: [],
    models: null,
    pressed: null,
    statuses: [
      status(MAIN, { ...common, ...main }),
      ...(helper ? [status(HELPER, { ...common, parent_session_id: MAIN, depth: 1, ...helper.status })] : []),
      ...others,
    ],
    logs: new Map([
      [MAIN, log([REQUEST, ...steps])],
      ...(helper ? [[HELPER, log(helper.steps)] as const] : []),
    ]),
    ...fields,
  };
}

const START = Date.now() - 60_000;
const REQUEST = said("Please bring the report up to date.", 70);
const EDIT = { file_path: `${FOLDER}/report.md`, old_string: "1,102 units", new_string: "1,204 units" };
const asksFor = (tool: string, input: object) => ({
  pending_permission: { request_id: `req_${uuid(5)}`, tool, input: JSON.stringify(input), kind: null },
});
const ASKED = [text("I change one number in it."), ask(5, "Edit", EDIT)];
const warning = (code: string): Step => ["warning", { message: code, code }];
const TABLE = "Here is where it stands:\n\n| Month | Units |\n|---|---:|\n| April | 402 |\n| May | 3";

const TEAM = { project_id: PROJECT.id, thread_id: uuid(90), folder: undefined } as const;
const letter = (number: number, from: string, to: string, body: string): ReadMessage => ({
  message_id: `msg_${uuid(number)}`,
  group_id: `grp_${uuid(0)}`,
  seq: number,
  at: START + number,
  from,
  from_harness: "claude",
  to,
  kind: "note",
  subject: "Pictures",
  body,
});

const team = (fields: Partial<Fields> = {}): ChatPreview =>
  chatPreview({
    steps: [text("I ask Bo for the pictures and write the rest myself.")],
    chats: [chatRow(MAIN, TEAM), chatRow(TEAMMATE, { ...TEAM, coworker_id: uuid(82), title: "Pictures" })],
    mail: [
      letter(1, MAIN, TEAMMATE, "Could you draw the chart for May?"),
      letter(2, TEAMMATE, MAIN, "I am at it. Which colours?"),
    ],
    others: [status(TEAMMATE, { cwd: FOLDER })],
    ...fields,
  });

const MODELS: ModelsOutput = {
  harness: "claude",
  adapter: "claude",
  capabilities: [],
  default_model: "steady",
  model_switch: true,
  models: ["Quick", "Steady", "Thorough"].map((name) => ({ id: name.toLowerCase(), name })),
};

/** What a chat can look like, by name. Each is made anew. */
export const CHAT_PREVIEW_SCENES = {
  streaming: () =>
    chatPreview({
      steps: [
        call("a", "Skill", { skill: "reports" }),
        result("a"),
        text("I read the old one first."),
        call("b"),
        result("b", "1,102 units"),
        text("Two numbers have changed since."),
      ],
    }),
  typing: () =>
    chatPreview({
      steps: [call("a"), result("a")],
      streamed: [{ session_id: MAIN, message_id: textId(9), index: 0, delta: TABLE }],
    }),
  pending: () => chatPreview({ steps: ASKED, main: asksFor("Edit", EDIT) }),
  resolved: () =>
    chatPreview({
      steps: [
        ...ASKED,
        answer(5, "allow"),
        call("a", "Edit", EDIT),
        result("a"),
        ask(6, "Bash", { command: "rm archive.zip" }),
        answer(6, "deny"),
        text("The archive stays."),
        done,
      ],
      main: { state: "done" },
    }),
  failed: () =>
    chatPreview({ steps: [text("I begin."), failed("The model did not answer")], main: { state: "failed" } }),
  detached: () => chatPreview({ steps: [text("I begin.")], main: { state: "detached" } }),
  busy: () =>
    chatPreview({
      steps: ASKED,
      main: asksFor("Edit", EDIT),
      queued: Array.from({ length: 16 }, (_, index) => `And point ${index + 1}, please.`),
    }),
  engine: () =>
    chatPreview({
      steps: [text("Somebody else looks at the code.")],
      helper: { steps: [said("Read the code."), text("I read it.")], status: { harness: "codex" } },
    }),
  helpers: () => {
    const mail = { query: "invoice" };
    return chatPreview({
      steps: [
        text("A helper reads the files, and I look for the mail."),
        call("a", "mcp__mail__search", mail),
        result("a", "3 messages"),
        ask(5, "mcp__mail__read", mail),
      ],
      main: asksFor("mcp__mail__read", mail),
      helper: { steps: [said("Read the files."), call("a")] },
    });
  },
  menu: () =>
    chatPreview({
      steps: [text("All done."), done],
      main: { state: "done" },
      helper: {
        steps: [said("Read the code."), text("I read it."), done],
        status: { harness: "codex", state: "done" },
      },
      pressed: "[aria-haspopup=menu]",
    }),
  archived: () =>
    chatPreview({
      steps: [text("All done."), done],
      main: { state: "done" },
      chats: [chatRow(MAIN, { archived: true })],
    }),
  team: () => team(),
  "team at work": () => team({ pressed: "section > [aria-expanded=false]" }),
  model: () =>
    team({
      main: { state: "done", model: "steady" },
      models: MODELS,
      pressed: "button:has([data-engine-model])",
    }),
  retrying: () =>
    chatPreview({
      steps: [
        text("I begin."),
        [
          "retrying",
          { reason: "busy", attempt: 2, next_retry_at: Date.now() + 30_000, provider: "Anthropic" },
        ],
      ],
    }),
  summarizing: () => chatPreview({ steps: [text("I begin."), warning("context_summarizing")] }),
  summarized: () => chatPreview({ steps: [warning("context_summarized"), text("I go on.")] }),
  "without tools": () =>
    chatPreview({
      steps: [warning("mivo_tools_unavailable"), text("I do it myself."), done],
      main: { state: "done" },
    }),
  "usage limit": () =>
    chatPreview({
      steps: [
        text("The first half is there."),
        [
          "rate_limited",
          { harness: "claude", message: "You've hit your limit", resets_at: Date.now() + 5_400_000 },
        ],
      ],
      main: { state: "done" },
    }),
} satisfies Readonly<Record<string, () => ChatPreview>>;

import { expect, it } from "vitest";
import { HardLimitSchema } from "../records/hard-limit";
import { chatRequest } from "./chat-request";
import { chatTerms, type StartFacts } from "./chat-start";

const owner = { version: 1, organization_id: null, user_id: null } as const;
const limit = (id: string, change: object) => ({
  id,
  value: HardLimitSchema.parse({ ...owner, coworker_id: "ada", project_id: null, ...change }),
});

/** Ada starts a chat in a folder of its own. */
const start: StartFacts = {
  coworker: { id: "ada", value: { name: "Ada" } },
  files: ["", ""],
  folder: "C:\\Mivo\\ada",
  skillFolders: [],
  limits: [],
  standards: [],
  tasks: [],
  person: { locale: "en", canChangeMode: true, viewsAvailable: true },
  briefing: null,
  place: { kind: "folder", folder: "/scratch/1", syncProvider: null, projectId: null },
};

const chat = (coworker_id: string, active_session_id: string, archived = false) => ({
  id: active_session_id,
  value: { project_id: "oil", coworker_id, active_session_id, archived },
});
/** Ada is the first of three to work in a project's new thread. */
const newThread = {
  kind: "thread",
  project: { id: "oil", value: { folder: "/oil" } },
  threadId: "t",
  thread: null,
  chats: [],
  coworkers: ["ada", "bo", "cy"].map((id) => ({ id, value: { name: id.toUpperCase() } })),
  memory: "## Data\n- In tonnes",
  secrets: { names: [], signInNames: [] },
} as const;
const thread = {
  ...newThread,
  thread: { group_id: "grp_1", lead_coworker_id: "bo" },
  chats: [chat("ada", "ses_1"), chat("bo", "ses_2"), chat("bo", "ses_3"), chat("cy", "ses_4", true)],
} as const;

const LIMITS = [
  limit("a", { text: "Delete invoices" }),
  limit("b", { text: "Write to customers", mode: "ask_first" }),
];

it.each<
  [string, Partial<StartFacts>, { told?: readonly string[]; untold?: readonly string[]; text?: RegExp }]
>([
  [
    "its own files as they stand, and nothing of those that are blank",
    {
      coworker: { id: "ada", value: { name: "Ada", instructions: "Be brief." } },
      files: [" \n", " Likes tables.\n"],
    },
    { text: /^Be brief\.\n\n Likes tables\.\n\n\nYou can propose projects/ },
  ],
  [
    "its limits, first their standards, then those that hold always",
    { limits: LIMITS, standards: ["# Be kind"] },
    {
      text: /^# Be kind\n\nLimits: never [^\n]+\n- Delete invoices\n\nAsk first: [^\n]+\n- Write to customers\n\nYou can/,
    },
  ],
  [
    "never to delete a cloud's files without asking, whoever starts the chat",
    { place: { ...start.place, syncProvider: "icloud" } as never, briefing: "" },
    { told: ["This folder is synced by iCloud Drive.", "Never delete or merge them without asking."] },
  ],
  [
    "why its chat began by itself, and the person's language",
    { briefing: "Your task is due.", person: { ...start.person, locale: "nb-NO" } },
    { text: /^Your task is due\.\n\n.+\n\nReply language: Norwegian Bokmål[^\n]+$/s },
  ],
  [
    "modes as the person knows them, and only those that they can choose",
    { person: { ...start.person, locale: "nb-NO", canChangeMode: false } },
    {
      told: ["“Spør ved behov” is available in this chat."],
      untold: ["Handle uten å spørre", "Reply language:"],
    },
  ],
  [
    "its tasks, once each",
    { tasks: ["report", "mail", "report"].map((skill) => ({ value: { coworker_id: "ada", skill } })) },
    { told: ["When this chat started they were: report, mail.\n"] },
  ],
  [
    "whom it can bring into the thread that it begins",
    { place: newThread },
    {
      told: [
        "## Data\n- In tonnes",
        '\n- BO: no open chat. Post to "group:<your group>" with "BO" as',
        "You are Ada, the lead of this thread.",
        "```html",
      ],
      untold: ["environment variables:"],
    },
  ],
  [
    "of its teammates' open chats in the thread that it joins",
    { place: thread, person: { ...start.person, viewsAvailable: false } },
    {
      told: [
        '\n- BO: open chat. Post to "ses_2", "ses_3".\n- CY: no open chat. Post to "group:grp_1" with "CY" as',
        "You are Ada in this thread. Its lead is BO.",
      ],
      untold: ["```html"],
    },
  ],
  [
    "that it is alone in a project, and what the project has",
    {
      place: {
        ...thread,
        coworkers: thread.coworkers.slice(0, 1),
        secrets: { names: ["API_KEY", "TOKEN"], signInNames: ["BANK"] },
      },
    },
    {
      told: [
        "\n\nYou have no teammates in this project.\n\n",
        "variables: API_KEY, TOKEN. ",
        "by name: BANK. ",
        "Its lead is bo.",
      ],
    },
  ],
])("tells a coworker %s", (_, change, { told = [], untold = [], text = /^/ }) => {
  const { instructions } = chatTerms({ ...start, ...change });
  expect(instructions).toMatch(text);
  for (const part of told) expect(instructions).toContain(part);
  for (const part of untold) expect(instructions).not.toContain(part);
});

it.each<[string, Partial<StartFacts>, object]>([
  [
    "outside projects",
    { skillFolders: ["/ada/skills/report"] },
    {
      cwd: "/scratch/1",
      writable_dirs: ["C:/Mivo/ada"],
      ask_paths: ["C:/Mivo/ada/limits.md"],
      skill_dirs: ["/ada/skills/report"],
      limit_context: "No limits apply.",
    },
  ],
  [
    "in a thread, within limits",
    { place: thread, limits: LIMITS },
    {
      cwd: "/oil",
      group_id: "grp_1",
      ask_paths: ["limits.md", "adrs/hard-limit-a.md", "adrs/hard-limit-b.md"].map(
        (file) => `C:/Mivo/ada/${file}`,
      ),
      limit_context: expect.stringMatching(/^Limits: never/),
    },
  ],
  [
    "about a project, in the coworker's folder",
    { place: { kind: "folder", folder: "/ada", syncProvider: null, projectId: "oil" }, isChange: true },
    { cwd: "/ada", limit_context: expect.stringContaining("propose_limit_changes") },
  ],
])("has the session work %s", (_, change, expected) => {
  const { instructions: _told, skill_dirs, ...terms } = chatTerms({ ...start, ...change });
  expect({ skill_dirs, ...terms }).toEqual({
    writable_dirs: ["C:/Mivo/ada"],
    ask_paths: expect.anything(),
    skill_dirs: [],
    ...expected,
  });
});

const place = { coworker_id: "ada", project_id: null, thread_id: null };
const attachments = [{ kind: "image", attachment_id: "att_1" }] as const;
const written = { text: "Read this", personText: "Read this", title: "Read", attachments };
const choice = { engine: null, model: null };
it.each<[string, Parameters<typeof chatRequest>[0], object]>([
  [
    "a person's message",
    { ...place, key: "k", ...choice, message: written },
    {
      model_tier: "mid",
      first_delivery: { ...place, message: "Read this", title: "Read", message_key: "k" },
      history_content: { origin: "person", text: "Read this" },
      attachments,
    },
  ],
  [
    "a message that follows later",
    { ...place, key: "k", ...choice, message: { ...written, text: null } },
    { model_tier: "mid", first_delivery: { ...place, message: null, title: "Read", message_key: "k" } },
  ],
  [
    "a task, with a chosen AI app",
    {
      ...place,
      key: "k",
      engine: "claude",
      model: "opus",
      options: { effort_level: "high" },
      message: { text: "Report", title: "Report", taskId: "t", isAppOwned: true },
    },
    {
      harness: "claude",
      model: "opus",
      effort_level: "high",
      first_delivery: {
        ...place,
        message: "Report",
        title: "Report",
        message_key: "k",
        trained_task_id: "t",
        first_message_app_owned: true,
      },
    },
  ],
])("asks for a chat with %s", (_, request, expected) => {
  expect(chatRequest(request)).toEqual({ key: "k", ...expected });
});

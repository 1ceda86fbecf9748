/*
 * Words the rules by which a coworker proposes changes, saves trained tasks, asks for schedules
 * and to-dos, and treats a synced folder. Schedules and to-dos share one exchange: the coworker
 * writes a request with a new id under a request key, then reads the matching result key until
 * that id comes back, and may confirm only the status "applied". The functions here just return
 * text; the coworker makes the calls. `assembleInstructions` picks the paragraphs that fit the
 * place and sets their order, on which references such as "below" depend.
 */
import type { Locale } from "../../i18n/locales";
import { instructionText } from "../../i18n/messages/instructions";
import type { TrainedTask } from "../../records/trained-task";
import { USER_TASK_DETAILS_MAX, USER_TASK_TITLE_MAX } from "../../records/user-task";
import { OWN_SESSION, requestKey, resultKey } from "../../runtime/state-requests";
import { joinLines, joinParagraphs } from "./fixed-blocks";

// What coworkers are told of the ways in which Mivo helps them.

export const proposalRules =
  "You can propose projects, teammates, changes to teammates and tasks with `propose_project`, `propose_teammate`, `propose_teammate_change` and `propose_task`. Propose only what helps and only what the person asked for: a project, a teammate, tasks, or any one of them alone. These tools stage suggestions on a card, and the person approves them before anything is created or changed. Never claim that a suggestion is applied before the person has approved it.";

/** What lets a method be of use to other people. */
export const portableMethodRules = joinParagraphs(
  "Describe a reusable method apart from this person's project data. Give its inputs and outputs as project-relative paths, resolved against the current working project: never a publisher's absolute machine path, a session folder or private facts.",
  "Declare required outside data sources by their public source URL, the expected project-relative input paths, formats, columns and units, and the required tools or dependencies. Each recipient supplies their own data. If an input is missing, explain that and stop the analysis. Never invent values, download data during installation or silently install dependencies. Never ask for credentials or absolute paths to put into a package. Scripts contain no credentials; sign-in stays in the recipient's own secure setup.",
  "Maps, charts and tables follow Mivo's shared embedded-view instructions when you have them: keep data paths project-relative, and announce the generated project HTML with the prescribed Markdown link. Never copy temporary capability URLs, app API access or a view loader into a skill. Training saves the recipe; it does not create or mount a project view.",
  "A publishable snapshot holds only selected methods, scripts, portable instructions, permitted static assets, LICENSE and retained upstream notices. It leaves out data and outputs, memory, transcripts, training and learning histories, schedules, local or engine settings, session and group ids, hooks and compiled limits. Keep author credit and upstream notices. Never assert a permission or MIT consent on the person's behalf. Publishing is the person's explicit action in Mivo Desktop, never an automatic tool call. Installing only adds a copy; running it is a later explicit action under the recipient's normal permissions and limits.",
);

/**
 * Refers forward twice: "below" for saving is the next line, and "the shape given below for
 * schedules" is `SCHEDULE_FORMAT_PARAGRAPH`, which comes with the schedule paragraph. That
 * paragraph therefore has to follow this one. Unlike a schedule request, a save is a direct tool
 * call, so its result is the proof: a matching `skill` confirms the task, and `scheduled` has to
 * be true before the timing may be confirmed too. The locale matters only for the name of the tab.
 */
export const trainedTaskSaveRules = (locale: Locale): string =>
  joinLines(
    'A trained task that you save (below) may come with scripts and reference files: list them in "files", with paths relative to the chat\'s project root or personal working folder. Files under `.agents/skills/<skill>/` are copied beside SKILL.md with their path inside that folder; other files keep their project-relative layout. An update gives the complete list, and an empty list removes every supporting file. Each file is at most 1 MiB, and the whole skill stays within the marketplace bundle limits. Use portable relative paths outside data/ and ordinary files without links. The task instructions refer to supporting files by skill-relative paths.',
    'When the person asks you to remember a repeatable task or to improve one, call the Runtime MCP tool `save_trained_task` with `skill` (a lowercase folder name with single hyphens, at most 64 characters), `name`, `description` (when to use it), `instructions` (complete task instructions, including numbered steps) and `scope` "global". Every task is saved on you, so it applies across all your work. An update uses the same skill and replaces the instructions: keep the parts that still apply.',
    'If the person also says when to run it, put "schedule" into that same call, in the shape given below for schedules. It applies in the chat\'s project or personal working folder. Leaving it out keeps existing schedules. Later changes, pauses and removals use the schedule request.',
    `Confirm a save or a schedule only after the tool has succeeded for that task. Check that the result's \`skill\` is the one you saved, and confirm with the task's name. Confirm a schedule set in that save only if \`scheduled\` is true. After a missing result or an error, never say that the task is saved. If a conversation summary leaves you without the result, say that you cannot confirm the save, and point the person to the teammate's “${instructionText("profile.tabs.tasks", locale)}” tab.`,
    "Writing a SKILL.md into the repository by hand does not save a Mivo task. The tool selects the coworker and its storage: never guess paths in app data, and never write into an AI app's skills folder to save a task. Keep tool and storage details out of your replies.",
    portableMethodRules,
  );

/**
 * Goes with each text that shows a key made with `OWN_SESSION`, including the project memory rules
 * in `assemble.ts`, so that coworkers find their session id the same way for every kind of
 * request.
 */
export const OWN_SESSION_RULE =
  "Your Runtime session id is the one that the Runtime's own guidance to you names.";
/**
 * Ends both the schedule and the to-do text, whose answers to the person should speak of the
 * outcome alone.
 */
const SILENCE_RULE = "Never mention the tool, the keys or JSON to the person.";

/** How to write a schedule. */
export const SCHEDULE_FORMAT_PARAGRAPH =
  '"schedule" is {"cron", "label"}. The label is a short plain-language timing in the person\'s language, without the paused status, which Mivo adds separately. Cron uses the computer\'s local time zone: either five fields (minute, hour, day of month, month, weekday) with names, ranges, lists and steps, or one of @hourly, @daily, @weekly, @monthly, @yearly and @annually. There is no minimum interval; every minute is allowed. There is no seconds field and no L, W or # syntax. An exact last-day-of-the-month schedule does not exist: explain that and offer a fixed day. Days 29 to 31 skip the months that lack them; explain that when someone asks for the end of the month. A schedule that you set runs even if it was paused before. Confirm an applied change in one line, which may name its next run.';

/**
 * Asks for just the two fields that are read here, under `value`, so that callers can pass whole
 * rows of task records.
 */
export interface TrainedTaskRow {
  readonly value: Pick<TrainedTask, "coworker_id" | "skill">;
}

/**
 * `scope` finishes the sentence that explains "no_such_task": with "in this project" it reads
 * "there is no trained task by that name in this project". It has to work as the end of that
 * sentence, without punctuation of its own.
 */
function scheduleRequestParagraphs(
  scope: string,
  coworkerId: string,
  tasks: readonly TrainedTaskRow[],
): string {
  // The rows may belong to several coworkers; naming another's skills would invite requests for
  // tasks that this one does not have.
  const own = tasks.filter(({ value }) => value.coworker_id === coworkerId);
  // A skill that occurs in more than one row is named once, in the order of its first row: a, b, a
  // gives "a, b".
  const skills = [...new Set(own.map(({ value }) => value.skill))];
  // Starts with a space because it is appended to a finished sentence, and is empty when there are
  // no tasks, so that no bare list heading is left. The wording ties the list to the start of the
  // chat, since tasks saved later are not in it.
  const known = skills.length > 0 ? ` When this chat started they were: ${skills.join(", ")}.` : "";
  // The keys depend on the kind of request and the session, not on the single request. What stands
  // under the result key can thus be the answer to an earlier one, which is why the text has the
  // coworker compare ids before it trusts the status.
  return joinLines(
    `Your trained tasks are the skills in your skills folders; name one by its folder name.${known}`,
    `To ask for it, call the Runtime tool \`state_set\` with the key "${requestKey("schedule", OWN_SESSION)}" and a value with "id" (a new id for this request), "skill", "action" ("set", "pause", "resume" or "remove") and "schedule" (only with "set"). ${OWN_SESSION_RULE}`,
    SCHEDULE_FORMAT_PARAGRAPH,
    `Then call \`state_get\` with the key "${resultKey("schedule", OWN_SESSION)}" every few seconds until the "id" in its value is your request's id. Only if the "status" there is "applied", confirm the schedule to the person in plain words, such as "I'll run this every hour, Monday to Friday, 8:00–18:00". If it is "rejected", tell the person that the schedule did not change, and why: "no_such_task" means that there is no trained task by that name ${scope}, "invalid_request" that the request was not understood. Any other reason is the schedule checker's own message: explain it before you propose a corrected schedule.`,
    SILENCE_RULE,
  );
}

/**
 * Chosen for a chat in a folder that is not about a project. The sentence on moving prepares the
 * coworker for the effect of a second request: asking again from another folder does not add a
 * schedule but takes the existing one there.
 */
export const personalScheduleParagraph = (coworkerId: string, tasks: readonly TrainedTaskRow[]): string =>
  joinLines(
    "The person can ask you to run one of your trained tasks on a schedule, or to change, pause, resume or remove its schedule. A scheduled run works in this chat's working folder. A task has one such schedule: asking for it from a chat in another folder moves it to that folder. Only tasks that apply in all projects can be scheduled this way.",
    scheduleRequestParagraphs("that applies in all projects", coworkerId, tasks),
  );

/**
 * Also chosen for a chat that works in a folder of its own but is about a project. It takes the
 * same parameters as `personalScheduleParagraph`, because `assembleInstructions` selects one of
 * the two and calls it with a single argument list.
 */
export const projectScheduleParagraph = (coworkerId: string, tasks: readonly TrainedTaskRow[]): string =>
  joinLines(
    "In this project the person can ask you to run one of your trained tasks on a schedule, or to change, pause, resume or remove its schedule here.",
    scheduleRequestParagraphs("in this project", coworkerId, tasks),
  );

/**
 * The status "applied" means that the to-do is on the list, not that the person has done it. The
 * outcome arrives later as a message in the chat, so the coworker stops reading the state once the
 * request is answered.
 */
export function todoRequestParagraphs(locale: Locale): string {
  // Looked up once and used in two sentences, so that the screen has the same name in both, in the
  // person's language.
  const screen = `“${instructionText("sidebar.needsYou", locale)}”`;
  return joinLines(
    `When you need the person to do something outside Mivo before you can go on, such as adding an address to their e-mail contacts or sending you a document, add a to-do to their list in Mivo's ${screen} screen.`,
    `To add it, call the Runtime tool \`state_set\` with the key "${requestKey("user-task", OWN_SESSION)}" and a value with "id" (a new id for this request), "title" (what to do, in plain words, at most ${USER_TASK_TITLE_MAX} characters) and "details" (optional: what the person needs to know to do it, at most ${USER_TASK_DETAILS_MAX} characters). ${OWN_SESSION_RULE}`,
    `Then call \`state_get\` with the key "${resultKey("user-task", OWN_SESSION)}" every few seconds until the "id" in its value is your request's id. Only if the "status" there is "applied", tell the person that the to-do is in ${screen}. If it is "rejected", say that it could not be added, and ask the person directly instead.`,
    'When the person marks the to-do done or dismisses it, you get a message from them: "Marked done: <title>.", perhaps with a note and file paths, or "Dismissed: <title>.", perhaps with a reason. Continue from there.',
    SILENCE_RULE,
  );
}

const SYNC_PROVIDER_NAMES = { onedrive: "OneDrive", icloud: "iCloud Drive" } as const;
/**
 * Derived from the keys of the table, so a new entry there extends the type, and the lookup in
 * `syncFolderRules` has a name for every provider that compiles.
 */
export type SyncProviderName = keyof typeof SYNC_PROVIDER_NAMES;

/**
 * Expects a known provider; `assembleInstructions` leaves the paragraph out where the provider is
 * null. With "icloud" the first sentence reads "This folder is synced by iCloud Drive."
 */
export const syncFolderRules = (provider: SyncProviderName): string =>
  joinLines(
    `This folder is synced by ${SYNC_PROVIDER_NAMES[provider]}. Some files may be cloud placeholders that are not on this computer yet. Reading one downloads it, which can be slow or fail while offline, so read only the files you need.`,
    "If a sync conflict left two copies of a file (a second file with a device name or a number added), keep both and tell the person. Never delete or merge them without asking.",
  );

import { z } from "zod";
import { ABSOLUTE_PATH, IdSchema, TrimmedTextSchema } from "../../../records/envelope";
import { LimitProposalSchema } from "../../../records/limit-change";
import {
  ProjectProposalInputSchema,
  TaskProposalInputSchema,
  TeammateChangeProposalInputSchema,
  TeammateProposalInputSchema,
} from "../../../records/onboarding-proposals";
import { RecurrenceSchema, SkillNameSchema } from "../../../records/trained-task";
import { JsonValueSchema } from "../../../values/json";
import { TypeSecretResultSchema } from "../../computer-use";
import { MessageKindSchema } from "../events";
import { GroupIdSchema, MessageIdSchema, SessionIdSchema } from "../ids";
import { defineCoworkerTools, type ToolAnswer, type ToolInput } from "./define";
import { MAX_MESSAGE_LENGTH } from "./sessions";

const words = () => z.string().min(1).max(MAX_MESSAGE_LENGTH);

/** What is proposed changes nothing: it waits in the chat until the person has decided. */
const waiting = { status: z.literal("waits_for_person") };
const staged = () => z.object({ proposal_id: IdSchema, ...waiting });

const key = () => z.string().min(1).max(256);
/** The session's own group; any other is refused. */
const group = { group_id: GroupIdSchema.optional() };
const entry = { key: z.string(), version: z.int().min(0), value: JsonValueSchema };

/** All that coworkers, and they alone, can ask of Mivo. */
export const coworkerTools = defineCoworkerTools({
  /** Starts a helper. The application starts sessions in its own way. */
  spawn: {
    step: "started",
    input: () => z.object({ prompt: words(), harness: z.string().min(1).optional() }),
    output: () => z.object({ session_id: SessionIdSchema, harness: z.string() }),
  },
  post: {
    step: "messaged",
    input: () =>
      z.object({
        /**
         * A teammate's name or session, the session of a helper or of whoever started one, or "group:" and the group of
         * the thread for the teammate whose name the subject begins with, who then joins the thread.
         */
        to: z.string().min(1).max(256),
        kind: MessageKindSchema.exclude(["worker_update"]).default("note"),
        subject: z.string().min(1).max(256),
        body: words(),
      }),
    output: () => z.object({ message_id: MessageIdSchema }),
  },
  propose_project: { step: "proposed", input: () => ProjectProposalInputSchema, output: staged },
  propose_teammate: { step: "proposed", input: () => TeammateProposalInputSchema, output: staged },
  propose_teammate_change: {
    step: "proposed",
    input: () => TeammateChangeProposalInputSchema,
    output: staged,
  },
  propose_task: { step: "proposed", input: () => TaskProposalInputSchema, output: staged },
  propose_limit_changes: {
    step: "proposed",
    input: () => LimitProposalSchema,
    output: () => z.object(waiting),
  },
  /** For a limit of the project that the coworker works in. */
  request_limit_removal: {
    step: "proposed",
    input: () =>
      z.object({
        /** The limit's text, word for word. */
        limit: z.string().min(1),
      }),
    output: () => z.object(waiting),
  },
  /** Keeps a task that the coworker has learned, new or changed, and its schedule if it comes with one. */
  save_trained_task: {
    step: "askedMivo",
    input: () =>
      z.object({
        skill: SkillNameSchema,
        name: TrimmedTextSchema.max(200),
        /** When to use it. */
        description: TrimmedTextSchema.max(4000),
        instructions: TrimmedTextSchema.max(MAX_MESSAGE_LENGTH),
        /** It applies in all of the coworker's work. */
        scope: z.literal("global").default("global"),
        /** All supporting files, as paths in the working folder. Left out, those of before stay. */
        files: z.array(z.string().min(1).max(1024)).max(1000).optional(),
        schedule: RecurrenceSchema.optional(),
        /** Where the schedule runs; left out, where the session works. */
        target: z
          .union([
            z.strictObject({ project_id: IdSchema }),
            z.strictObject({ folder: z.string().regex(ABSOLUTE_PATH) }),
          ])
          .optional(),
      }),
    output: () => z.object({ skill: z.string(), task_id: z.string(), scheduled: z.boolean() }),
  },
  // Values that a session shares with the Runtime: what it asks for, and the answers.
  state_set: {
    step: "askedMivo",
    input: () => z.object({ key: key(), value: JsonValueSchema, ...group }),
    output: () => z.object({ version: z.int().min(1) }),
  },
  state_get: {
    step: "askedMivo",
    input: () => z.object({ key: key(), ...group }),
    /** Version 0 and null where nothing was written yet. */
    output: () => z.object(entry),
  },
  state_list: {
    step: "askedMivo",
    input: () => z.object(group),
    output: () => z.object({ entries: z.array(z.object(entry)) }),
  },
  /** Asks the person for a file that the coworker cannot open. */
  request_file: {
    step: "askedMivo",
    input: () => z.object({ name: z.string().min(1).max(255).optional() }),
    output: () => z.object({}),
  },
  /** Runs a command that the fence around the coworker keeps from its end, once the person has said yes. */
  run_outside: {
    step: "askedMivo",
    input: () => z.object({ command: words() }),
    output: () => z.object({ code: z.int(), output: z.string(), errors: z.string() }),
  },
  /** Types a password that the person saved, for a coworker who never sees it. */
  type_secret: {
    step: "askedMivo",
    input: () => z.object({ name: z.string().min(1) }),
    output: () => z.object({ result: TypeSecretResultSchema }),
  },
});

export type SaveTaskRequest = ToolInput<typeof coworkerTools.save_trained_task>;
export type SavedTask = ToolAnswer<typeof coworkerTools.save_trained_task>;

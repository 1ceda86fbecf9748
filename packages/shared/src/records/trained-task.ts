import { z } from "zod";
import { marketplaceFields } from "./coworker";
import { ABSOLUTE_PATH, IdSchema, recordSchema, TrimmedTextSchema } from "./envelope";

export const WEEKDAYS = [
  "monday",
  "tuesday",
  "wednesday",
  "thursday",
  "friday",
  "saturday",
  "sunday",
] as const;
export type Weekday = (typeof WEEKDAYS)[number];

/** The hours that may lie between two runs: those that divide a day evenly. */
export const EVERY_HOURS = [1, 2, 3, 4, 6, 8, 12] as const;

/** The days and hours to which an hourly schedule keeps. */
export const WithinSchema = z
  .strictObject({
    weekdays: z.array(z.enum(WEEKDAYS)).min(1),
    from_hour: z.int().min(0).max(23),
    to_hour: z.int().min(1).max(24),
  })
  .refine(({ from_hour, to_hour }) => from_hour < to_hour);
export type Within = z.infer<typeof WithinSchema>;

const minute = z.int().min(0).max(59);
const clockTime = { hour: z.int().min(0).max(23), minute };

/** How often a task runs, as a person chooses it. A stored schedule keeps the cron text made from it. */
export const ScheduleChoiceSchema = z.union([
  z.strictObject({ every_hours: z.literal(EVERY_HOURS), minute, within: WithinSchema.optional() }),
  z.strictObject({ daily: z.literal(true), ...clockTime }),
  z.strictObject({ weekday: z.enum(WEEKDAYS), ...clockTime }),
  z.strictObject({ day: z.int().min(1).max(31), ...clockTime }),
]);
export type ScheduleChoice = z.infer<typeof ScheduleChoiceSchema>;

export const RecurrenceSchema = z.strictObject({
  /** Five fields or a named shorthand, in the computer's time zone. The Runtime checks it. */
  cron: z.string().min(1).max(256),
  /** When it runs, in the person's language. */
  label: TrimmedTextSchema.max(120),
});
export type Recurrence = z.infer<typeof RecurrenceSchema>;

export const ProjectScheduleSchema = RecurrenceSchema.extend({
  label: TrimmedTextSchema,
  paused: z.boolean(),
  project_id: IdSchema.nullable(),
  last_run_at: z.string().min(1).nullable(),
  folder: z.string().regex(ABSOLUTE_PATH).optional(),
});
export type ProjectSchedule = z.infer<typeof ProjectScheduleSchema>;

export const TaskSchedulesSchema = z.array(ProjectScheduleSchema).default([]);

/** The name of a skill's folder: lower-case words and digits joined by hyphens. */
export const SkillNameSchema = z
  .string()
  .max(64)
  .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/);

/** A skill that a coworker has learned, with its schedules. */
export const TrainedTaskSchema = recordSchema({
  ...marketplaceFields,
  coworker_id: IdSchema,
  /** Null when the task applies in all of the coworker's work. */
  project_id: IdSchema.nullable().default(null),
  skill: SkillNameSchema,
  schedules: TaskSchedulesSchema,
});
export type TrainedTask = z.infer<typeof TrainedTaskSchema>;

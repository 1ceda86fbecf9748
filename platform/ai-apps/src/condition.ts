import { mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { z } from "zod";

/** What a slow app takes for each thing. */
export const SLOW_MS = 5000;

/**
 * The condition that an app is in, kept in `<state folder>/<app>.json`. A person or a test writes the file;
 * signing in and out writes it too. What it leaves out is well.
 */
const ConditionSchema = z.object({
  signed_in: z.boolean().default(true),
  account: z.string().default("ada@example.com"),
  /** The usage limit is reached until then: an ISO time, or null when it does not say. */
  limited_until: z.string().nullable().optional(),
  /** Percent of the five hours' plan, for the apps that tell it. */
  plan_used: z.number().min(0).max(100).default(40),
  /**
   * "broken" ends with an error, also in the middle of an answer, "hanging" never answers, "slow" takes its time for
   * everything, "offline" does not reach its maker, and "outdated" is too old to work.
   */
  health: z.enum(["ok", "broken", "hanging", "slow", "offline", "outdated"]).default("ok"),
  /** How the next sign-in ends. */
  sign_in: z.enum(["accepted", "refused", "malformed", "expired", "timeout"]).default("accepted"),
  /** Asks nobody before its tool calls, though it was told to. */
  careless: z.boolean().default(false),
  /** Takes no pictures. */
  blind: z.boolean().default(false),
  version: z.string().optional(),
  models: z
    .array(z.object({ value: z.string(), name: z.string(), description: z.string().optional() }))
    .nonempty()
    .optional(),
});
export type Condition = z.infer<typeof ConditionSchema>;

/** A promise alone would let the process end. */
export const hang = (): Promise<never> => new Promise(() => setInterval(() => {}, 60_000));

/** Where scripted apps keep their condition and their sessions. */
export const stateFolder = (environment: NodeJS.ProcessEnv = process.env) =>
  environment.MIVO_AI_APPS_STATE || join(homedir(), ".mivo-ai-apps");

export function readCondition(folder: string, app: EngineId): Condition {
  let text: string;
  try {
    text = readFileSync(join(folder, `${app}.json`), "utf8");
  } catch {
    text = "{}";
  }
  return ConditionSchema.parse(JSON.parse(text));
}

export function changeCondition(folder: string, app: EngineId, change: Partial<Condition>): void {
  mkdirSync(folder, { recursive: true });
  const next = { ...readCondition(folder, app), ...change };
  // The app may be reading it.
  replaceFileSync(join(folder, `${app}.json`), `${JSON.stringify(next, null, 2)}\n`);
}

interface StateOfApp {
  readonly shows: string;
  condition(): Partial<Condition>;
}

/** What an app can get into, by the name under which a person chooses it. */
const NAMED_STATES = {
  well: {
    shows: "works as it should",
    condition: () => ({
      health: "ok",
      signed_in: true,
      careless: false,
      limited_until: undefined,
      blind: false,
      version: undefined,
      models: undefined,
    }),
  },
  slow: { shows: "takes its time for everything", condition: () => ({ health: "slow" }) },
  hanging: { shows: "never answers", condition: () => ({ health: "hanging" }) },
  broken: { shows: "ends with an error, whatever it is doing", condition: () => ({ health: "broken" }) },
  offline: { shows: "has no network", condition: () => ({ health: "offline" }) },
  outdated: { shows: "is too old to work", condition: () => ({ health: "outdated", version: "0.1.0" }) },
  careless: {
    shows: "asks nobody before its tool calls, as after an update that changed its hooks",
    condition: () => ({ careless: true }),
  },
  blind: { shows: "sees no pictures", condition: () => ({ blind: true, version: "0.9.0" }) },
  aged: {
    shows: "sees no pictures and does not say which model it takes by itself, until it is installed anew",
    condition: () => ({ blind: true, version: "0.9.0", models: [{ value: "default", name: "Default" }] }),
  },
  "signed out": { shows: "needs a new sign-in", condition: () => ({ signed_in: false }) },
  "used up": {
    shows: "has no more of its plan for an hour",
    condition: () => ({ limited_until: new Date(Date.now() + 3_600_000).toISOString() }),
  },
  "used up for now": {
    shows: "has no more of its plan, and does not say until when",
    condition: () => ({ limited_until: null }),
  },
} as const satisfies Readonly<Record<string, StateOfApp>>;
export const STATES: Readonly<Record<string, StateOfApp>> = NAMED_STATES;
export type AppState = keyof typeof NAMED_STATES;

/** Gets an app into a state, such as "broken" or "used up", and out of all of them with "well". */
export const putApp = (folder: string, app: EngineId, state: AppState): void =>
  changeCondition(folder, app, NAMED_STATES[state].condition());

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { z } from "zod";

/**
 * The condition that an app is in, kept in `<state folder>/<app>.json`. A person or a test writes the file;
 * signing in and out writes it too. What it leaves out is well.
 */
export const ConditionSchema = z.object({
  signed_in: z.boolean().default(true),
  account: z.string().default("ada@example.com"),
  /** The usage limit is reached until then: an ISO time, or null when it does not say. */
  limited_until: z.string().nullable().optional(),
  /** "broken" ends at once with an error, "hanging" never answers. */
  health: z.enum(["ok", "broken", "hanging"]).default("ok"),
  /** How the next sign-in ends. */
  sign_in: z.enum(["accepted", "refused", "malformed", "expired", "timeout"]).default("accepted"),
  version: z.string().optional(),
  models: z
    .array(z.object({ value: z.string(), name: z.string() }))
    .nonempty()
    .optional(),
});
export type Condition = z.infer<typeof ConditionSchema>;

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
  writeFileSync(join(folder, `${app}.json`), `${JSON.stringify(next, null, 2)}\n`);
}

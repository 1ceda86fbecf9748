import { randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import {
  requestKey,
  resultKey,
  type StateRequestKind,
  type StateResult,
} from "@mivo/shared/runtime/state-requests";
import { runtimeTool } from "./mcp";
import type { Turn } from "./turn";

// What a scripted app does with the tasks that its coworker has learned.

const ASK_AGAIN_MS = 500;

/** The folder of a task's skill, by what a person calls it. */
export const taskFolder = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 64);

/** Asks Mivo for something, and waits for the answer as coworkers are told to. */
export async function askMivo(
  turn: Turn,
  kind: StateRequestKind,
  request: Readonly<Record<string, unknown>>,
): Promise<{ readonly status: StateResult["status"]; readonly reason?: string }> {
  const session = [...turn.told().matchAll(/Your Runtime session id is (ses_[\da-f-]+)/g)].at(-1)?.[1];
  if (session === undefined) throw new Error("nobody told me my session id");
  const id = randomUUID();
  await runtimeTool(turn, "state_set", { key: requestKey(kind, session), value: { id, ...request } });
  for (;;) {
    const { output } = await runtimeTool(turn, "state_get", { key: resultKey(kind, session) });
    const { value } = output as { readonly value: StateResult | null };
    if (value?.id === id) return value;
    await turn.pause(ASK_AGAIN_MS);
  }
}

/** The skills in the coworker's own folder, also those that it has only just written. */
async function ownSkills(told: string): Promise<readonly string[]> {
  const own = /Your own folder is `(.+?)`/.exec(told)?.[1];
  if (own === undefined) return [];
  const folder = join(own, "skills");
  return (await readdir(folder).catch(() => [])).map((name) => join(folder, name));
}

/** The steps of the task that a message names; null where it names none of the skills that the app knows. */
export async function skillSteps(told: string, message: string): Promise<readonly string[] | null> {
  const named = [...told.matchAll(/^- (.+[\\/]skills[\\/][^\\/\n]+)$/gm)].map(([, folder = ""]) => folder);
  const folders = new Set([...named, ...(await ownSkills(told))]);
  const name = message.split("\n", 1)[0]?.trim();
  for (const folder of folders) {
    const text = await readFile(join(folder, "SKILL.md"), "utf8").catch(() => "");
    if (/^# (.+)$/m.exec(text)?.[1] !== name) continue;
    return [...text.matchAll(/^\d+\. (.+)$/gm)].map(([, step = ""]) => step);
  }
  return null;
}

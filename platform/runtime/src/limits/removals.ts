import { realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import { inFolderSync } from "@mivo/node/real-folder";
import type { HardLimit } from "@mivo/shared/records/hard-limit";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { coworkerFolder, isRealFolder } from "../folders/own-folders";
import { requireReadable } from "../records/records";
import { refuse } from "../refusal";
import { LIMITS, type StoredLimit, type WorkPlace } from "./binding-limits";

/** Who had added a limit before another coworker asked for its removal. */
const SOURCES = "_limit_sources";

type Context = Pick<RuntimeContext, "database" | "directory" | "records" | "limits" | "now">;

function readLimit({ records }: Context, id: string): StoredLimit | null {
  const limit = records.read(LIMITS, id);
  return limit && requireReadable(limit);
}

/** Takes away the limit, and the file that told its coworker of it. */
function remove(context: Context, id: string, { compile }: HardLimit, if_version: number): void {
  context.records.remove(LIMITS, id, { if_version });
  context.records.remove(SOURCES, id);
  const owner = compile?.owner;
  if (owner === undefined || !context.records.get("coworkers", owner)) return;
  const standards = join(coworkerFolder(realpathSync(context.directory), owner), "adrs");
  if (isRealFolder(standards))
    inFolderSync(standards, (folder) => rmSync(join(folder, `hard-limit-${id}.md`), { force: true }));
}

export function removeLimit(
  context: Context,
  {
    scope,
    id,
    if_version,
  }: { readonly scope: "project" | "coworker"; readonly id: string; readonly if_version: number },
): "removed" | "changed" | "already_removed" {
  const limit = readLimit(context, id);
  if (!limit) return "already_removed";
  if (limit.value[`${scope}_id`] === null)
    refuse("invalid_params", `The limit belongs to no ${scope}`, { field: "scope" });
  if (limit.version !== if_version) return "changed";
  remove(context, id, limit.value, if_version);
  return "removed";
}

/** Notes the wish of a coworker; the limit holds until the person has decided. */
export function requestRemoval(context: Context, place: WorkPlace | null, text: string): void {
  const limit = (place ? context.limits.of(place) : []).find(
    ({ value }) => value.project_id !== null && value.text === text.trim(),
  );
  if (!place || !limit) refuse("path_not_found", "This project has no limit with this text");
  const { id, version, value } = limit;
  if (value.removal_requested_at) return;
  context.database
    .transaction(() => {
      context.records.put(SOURCES, id, value.source_coworker_id);
      const removal_requested_at = new Date(context.now()).toISOString();
      // The person sees by it who asks.
      const asked = { ...value, removal_requested_at, source_coworker_id: place.coworker_id };
      context.records.write(LIMITS, id, asked, { if_version: version });
    })
    .immediate();
}

/** Refuses with `record_version_conflict` where the limit is another one by now, and where nobody asked. */
export function answerRemoval(
  context: Context,
  {
    id,
    if_version,
    decision,
  }: { readonly id: string; readonly if_version: number; readonly decision: "allow" | "deny" },
): void {
  const limit = readLimit(context, id);
  if (!limit?.value.removal_requested_at)
    refuse("invalid_state", "Nobody waits for an answer about this limit", { id });
  if (decision === "allow") {
    remove(context, id, limit.value, if_version);
    return;
  }
  const source_coworker_id = context.records.own(SOURCES, id, z.string().nullable())?.value ?? null;
  const kept = { ...limit.value, source_coworker_id, removal_requested_at: null };
  context.records.write(LIMITS, id, kept, { if_version });
  context.records.remove(SOURCES, id);
}

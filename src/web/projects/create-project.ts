import { projectHash } from "../router/hashes";
import { continueAt } from "../router/router";
import { type SaveOutcome, saveRecordOutcome } from "../stores/record-write";
import { queueReuseOffer } from "./reuse-offers";

type CreatedProject =
  | { readonly ok: true; readonly id: string }
  | { readonly ok: false; readonly error: Exclude<SaveOutcome, "saved"> };

export async function createProjectRecord(name: string, folder: string): Promise<CreatedProject> {
  if (name === "" || folder === "") return { ok: false, error: "failed" };
  const id = crypto.randomUUID();
  const outcome = await saveRecordOutcome("projects", id, {
    version: 1,
    organization_id: null,
    user_id: null,
    name,
    folder,
    group_id: null,
  });
  if (outcome !== "saved") return { ok: false, error: outcome };
  queueReuseOffer(id);
  return { ok: true, id };
}

/** Null once the person is in the new project. */
export async function createProjectAndOpen(
  name: string,
  folder: string,
): Promise<Exclude<SaveOutcome, "saved"> | null> {
  const created = await createProjectRecord(name, folder);
  if (!created.ok) return created.error;
  continueAt(projectHash(created.id));
  return null;
}

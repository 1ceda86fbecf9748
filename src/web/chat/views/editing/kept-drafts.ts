import { z } from "zod";
import { onRecordGone } from "../../../stores/lifecycle";

// An unsaved edit outlives the page: the person may quit the application, and it may end by itself.

const KeptDraftSchema = z.object({
  text: z.string(),
  /** What the text began with. */
  base: z.object({
    text: z.string(),
    version: z.string(),
    bytes: z.number(),
    lineEnding: z.enum(["lf", "crlf", "cr", "none"]),
    bom: z.boolean(),
  }),
});
export type KeptDraft = Readonly<z.infer<typeof KeptDraftSchema>>;

const STORAGE_KEY = "mivo.noteDrafts";
const KeptDraftsSchema = z.record(z.string(), KeptDraftSchema);
type KeptDrafts = z.infer<typeof KeptDraftsSchema>;

/** Read from the storage once: the texts may be long. */
let drafts: KeptDrafts | undefined;

function keptDrafts(): KeptDrafts {
  try {
    drafts ??= KeptDraftsSchema.parse(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}"));
  } catch {
    drafts = {};
  }
  return drafts;
}

function writeDrafts(next: KeptDrafts): void {
  drafts = next;
  try {
    if (Object.keys(next).length === 0) localStorage.removeItem(STORAGE_KEY);
    else localStorage.setItem(STORAGE_KEY, JSON.stringify(next));
  } catch {
    // There is room for a few million characters. The page itself still has the text.
  }
}

export const keptDraft = (view: string): KeptDraft | undefined => keptDrafts()[view];

export const keepDraft = (view: string, draft: KeptDraft): void =>
  writeDrafts({ ...keptDrafts(), [view]: draft });

function forgetWhere(isGone: (view: string) => boolean): void {
  const left = Object.entries(keptDrafts()).filter(([view]) => !isGone(view));
  if (left.length < Object.keys(keptDrafts()).length) writeDrafts(Object.fromEntries(left));
}

export const forgetDraft = (view: string): void => forgetWhere((other) => other === view);

// A view's key names the chat and the project that it belongs to.
onRecordGone((_table, id) => forgetWhere((view) => view.includes(JSON.stringify(id))));

import { z } from "zod";
import { AttachmentSchema } from "./attachment";
import { IdSchema, recordSchema } from "./envelope";

/** What stands unsent in a composer. */
export const DraftSchema = recordSchema({
  text: z.string(),
  /** The key and text of a send of this draft that is under way. */
  send_key: z.uuid().optional(),
  send_text: z.string().optional(),
  attachments: z.array(AttachmentSchema).optional(),
  /** The names of files that are on their way here. */
  arriving: z.array(z.string().min(1)).optional(),
  /** The version of the file that an edited note began with. The text is then the whole note. */
  edited: z.string().min(1).optional(),
  /** What was moved here from another draft, for as long as that one may still have it, too. */
  moved: z.strictObject({ from: z.string().min(1), text: z.string() }).optional(),
  /** Coworkers named in the text, by position in UTF-16 code units. */
  mentions: z
    .array(z.strictObject({ id: IdSchema, offset: z.int().nonnegative(), length: z.int().positive() }))
    .optional(),
});
export type Draft = z.infer<typeof DraftSchema>;

/** The id of the draft for the next message in a chat. */
export const chatDraftKey = (chatId: string): string => `chat:${chatId}`;

/** The id of what the person has begun to answer to a request, or to one of its questions. */
export const answerDraftKey = (requestId: string, questionId = ""): string =>
  `answer:${requestId}:${questionId}`;

/** The id of the unsaved edit of a note. The view's key names the chat that it belongs to. */
export const noteDraftKey = (view: string): string => `note:${view}`;

export const isNoteDraftOf = (draftId: string, recordId: string): boolean =>
  draftId.startsWith(noteDraftKey("")) && draftId.includes(JSON.stringify(recordId));

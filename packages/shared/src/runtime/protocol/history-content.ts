import { z } from "zod";
import { ClientViewCapabilitySchema, ViewLocaleSchema } from "../../records/product-fields";
import type { MessageAuthor } from "./message-author";

/** Who wrote a message. Both members are strict. */
export const HistoryContentSchema = z.discriminatedUnion("origin", [
  z.strictObject({
    origin: z.literal("person"),
    text: z.string(),
    locale: ViewLocaleSchema.optional(),
    client_view: ClientViewCapabilitySchema.optional(),
  }),
  z.strictObject({
    origin: z.literal("app"),
    /** The message has a trained task run. */
    task: z.literal(true).optional(),
  }),
]);
export type HistoryContent = z.infer<typeof HistoryContentSchema>;

/** Who wrote a message that comes with this content. */
export const writerOf = (content: HistoryContent): MessageAuthor =>
  content.origin === "person" ? "person" : content.task ? "task" : "app";

/** What a message comes with by whom it is; `words` are the person's own. */
export function contentBy(author: MessageAuthor, words: string): HistoryContent {
  if (author === "person") return { origin: "person", text: words };
  return { origin: "app", ...(author === "task" && { task: true }) };
}

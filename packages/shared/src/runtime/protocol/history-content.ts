import { z } from "zod";
import { ClientViewCapabilitySchema, ViewLocaleSchema } from "../../records/product-fields";

/** Who wrote a message. Both members are strict. */
export const HistoryContentSchema = z.discriminatedUnion("origin", [
  z.strictObject({
    origin: z.literal("person"),
    text: z.string(),
    locale: ViewLocaleSchema.optional(),
    client_view: ClientViewCapabilitySchema.optional(),
  }),
  z.strictObject({ origin: z.literal("app") }),
]);
export type HistoryContent = z.infer<typeof HistoryContentSchema>;

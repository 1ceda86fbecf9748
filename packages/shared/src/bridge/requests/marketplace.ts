import { z } from "zod";
import { MarketplaceRequestSchema } from "../../marketplace/contract";
import { ExportReplySchema, ExportRequestSchema } from "../../marketplace/export";
import { defineRequests } from "./define";

export const marketplaceRequests = defineRequests({
  /** Each action has an answer of its own. */
  marketplace: { payload: MarketplaceRequestSchema, reply: z.unknown() },
  marketplaceExport: { payload: ExportRequestSchema, reply: ExportReplySchema },
});

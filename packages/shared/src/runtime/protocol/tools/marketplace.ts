import { z } from "zod";
import {
  ExportFileSchema,
  PublicationToolInputSchema,
  PublicationToolResultSchema,
} from "../../../marketplace/export";
import { MarketplaceInstallPlanSchema, MarketplaceInstallStatusSchema } from "../../../marketplace/install";
import { DigestSchema } from "../../../values/digest";
import { defineTools } from "./define";

const named = { contract_version: z.literal(1), key: z.string().min(1).max(2048) };

export const marketplaceTools = defineTools({
  marketplace_publication: {
    input: () => PublicationToolInputSchema,
    output: () => z.object({ result: PublicationToolResultSchema }),
  },
  marketplace_preview: {
    input: () => z.object({ archive_base64: z.string(), sha256: DigestSchema }),
    output: () => z.object({ files: z.array(ExportFileSchema) }),
  },
  marketplace_install: {
    status: {
      input: () => z.object(named),
      output: () => MarketplaceInstallStatusSchema,
      refusalsThatAnswer: ["path_not_found"],
    },
    submit: {
      input: () =>
        z.object({
          ...MarketplaceInstallPlanSchema.omit({ action: true, contract_version: true }).shape,
          ...named,
          archive_base64: z.string(),
        }),
      output: () => MarketplaceInstallStatusSchema,
    },
  },
});

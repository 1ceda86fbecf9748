import { ARCHIVE_BYTES, DigestSchema } from "@mivo/shared/marketplace/contract";
import { PublicationToolInputSchema } from "@mivo/shared/marketplace/export";
import { MarketplaceInstallPlanSchema } from "@mivo/shared/marketplace/install";
import { PackageFault } from "@mivo/shared/marketplace/package";
import { z } from "zod";
import { toExportFile, unpackArchive } from "../marketplace/files";
import { refuse } from "../refusal";
import { defineTool } from "./tool";

export const marketplacePublication = defineTool({
  name: "marketplace_publication",
  description: "Publish a coworker or a trained task, step by step, as its owner says",
  audience: "app",
  input: PublicationToolInputSchema,
  run: async (input, { context }) => ({ result: await context.marketplace.publications.answer(input) }),
});

function readArchive(base64: string): Buffer {
  const archive = Buffer.from(base64, "base64");
  if (archive.length <= ARCHIVE_BYTES) return archive;
  return refuse("value_too_large", "The archive is too large", {
    bytes: archive.length,
    max_bytes: ARCHIVE_BYTES,
  });
}

export const marketplacePreview = defineTool({
  name: "marketplace_preview",
  description: "The files in a downloaded archive, without installing them",
  audience: "app",
  input: z.object({ archive_base64: z.string(), sha256: DigestSchema }),
  async run({ archive_base64, sha256 }) {
    try {
      return { files: (await unpackArchive(readArchive(archive_base64), sha256)).map(toExportFile) };
    } catch (error) {
      if (!(error instanceof PackageFault)) throw error;
      return refuse("invalid_params", error.message, { reason: error.reason });
    }
  },
});

export const marketplaceInstall = defineTool({
  name: "marketplace_install",
  description: "Add a downloaded archive with its records, once for each key; or ask how far that is",
  audience: "app",
  input: MarketplaceInstallPlanSchema.omit({ action: true, contract_version: true })
    .partial()
    .extend({
      action: z.enum(["status", "submit"]),
      contract_version: z.literal(1),
      key: z.string().min(1).max(2048),
      archive_base64: z.string().optional(),
    }),
  async run({ action, key, archive_base64, ...rest }, { context: { marketplace } }) {
    if (action === "status")
      return marketplace.installs.status(key) ?? refuse("path_not_found", "Nothing was installed");
    const plan = MarketplaceInstallPlanSchema.safeParse({ ...rest, action: "install" });
    if (!plan.success || archive_base64 === undefined)
      return refuse("invalid_params", "The plan or the archive is missing");
    return marketplace.installs.submit(key, plan.data, readArchive(archive_base64));
  },
});

import { ARCHIVE_BYTES } from "@mivo/shared/marketplace/contract";
import { PackageFault } from "@mivo/shared/marketplace/package";
import { marketplaceTools } from "@mivo/shared/runtime/protocol/tools/marketplace";
import { toExportFile, unpackArchive } from "../marketplace/files";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

export const marketplaceHandlers = serveTools(marketplaceTools, {
  marketplace_publication: {
    description: "Publish a coworker or a trained task, step by step, as its owner says",
    run: async (input, { context }) => ({ result: await context.marketplace.publications.answer(input) }),
  },
  marketplace_preview: {
    description: "The files in a downloaded archive, without installing them",
    async run({ archive_base64, sha256 }) {
      try {
        return { files: (await unpackArchive(readArchive(archive_base64), sha256)).map(toExportFile) };
      } catch (error) {
        if (!(error instanceof PackageFault)) throw error;
        return refuse("invalid_params", error.message, { reason: error.reason });
      }
    },
  },
  marketplace_install: {
    status: {
      description: "How far an install is",
      run: ({ key }, { context }) =>
        context.marketplace.installs.status(key) ?? refuse("path_not_found", "Nothing was installed"),
    },
    submit: {
      description: "Add a downloaded archive with its records, once for each key",
      run: ({ key, archive_base64, ...plan }, { context }) =>
        context.marketplace.installs.submit(key, { ...plan, action: "install" }, readArchive(archive_base64)),
    },
  },
});

function readArchive(base64: string): Buffer {
  const archive = Buffer.from(base64, "base64");
  if (archive.length <= ARCHIVE_BYTES) return archive;
  return refuse("value_too_large", "The archive is too large", {
    bytes: archive.length,
    max_bytes: ARCHIVE_BYTES,
  });
}

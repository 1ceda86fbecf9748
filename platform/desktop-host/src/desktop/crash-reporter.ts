import { mkdirSync, readdirSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { HostCrashReporter } from "../../../../src/main/host";
import { watchFolder } from "./watch-folder";

const DUMP = /\.dmp$/;

/**
 * Sends what Chromium writes down when one of its processes crashes. A dump that is made while nothing may be
 * sent is deleted: nobody agreed to it, and nobody can agree afterwards.
 */
export function createCrashReporter(dumps: () => string): HostCrashReporter {
  const parameters = new Map<string, string>();
  let uploads = false;

  const send = async (dump: string, submitUrl: string) => {
    const file = new Blob([await readFile(dump)]);
    const form = new FormData();
    for (const [name, value] of parameters) form.append(name, value);
    form.append("upload_file_minidump", file, "dump.dmp");
    await fetch(submitUrl, { method: "POST", body: form });
  };

  return {
    start(options) {
      for (const [name, value] of Object.entries(options.parameters)) parameters.set(name, value);
      uploads = options.upload;
      const folder = join(dumps(), "pending");
      mkdirSync(folder, { recursive: true });
      const seen = new Set<string>();
      const collect = (names: readonly string[], maySend: boolean) => {
        for (const name of names.filter((entry) => DUMP.test(entry) && !seen.has(entry))) {
          seen.add(name);
          const dump = join(folder, name);
          const sent = maySend ? send(dump, options.submitUrl) : Promise.resolve();
          const forget = () =>
            Promise.all([dump, dump.replace(DUMP, ".meta")].map((file) => rm(file, { force: true })));
          sent.catch(() => {}).then(forget);
        }
      };
      // Whoever left these had ended before it could ask whether they may go.
      collect(readdirSync(folder), false);
      watchFolder(folder, (names) => collect(names, uploads));
    },
    setUpload(upload) {
      uploads = upload;
    },
    addParameter: (name, value) => void parameters.set(name, value),
    removeParameter: (name) => void parameters.delete(name),
  };
}

import { createHash } from "node:crypto";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { compareVersions, createUpdater } from "./updater";

const FEED = "https://updates.test/beta";
let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "updater-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

function updaterFor(version: string, served: string, named = served) {
  const heard: unknown[] = [];
  const sha512 = createHash("sha512").update(named).digest("base64");
  const files = [{ url: "Mivo.deb", size: named.length, sha512 }];
  const answers: Record<string, string> = {
    [`${FEED}/latest-${process.platform}.json`]: JSON.stringify({ version: "1.3.0", files }),
    [`${FEED}/Mivo.deb`]: served,
  };
  const updater = createUpdater({
    version,
    folder: () => join(folder, "updates"),
    fetch: async (url) => new Response(answers[url] ?? "", { status: url in answers ? 200 : 404 }),
    install: (installer) => heard.push(installer),
  });
  updater.on("update-available", (found) => heard.push(found));
  updater.on("update-not-available", () => heard.push("nothing"));
  updater.configure({ feedUrl: FEED, channel: "latest" });
  return { updater, heard };
}

it("finds, fetches and installs a newer version", async () => {
  const { updater, heard } = updaterFor("1.2.9", "package");
  await updater.check();
  const [installer] = await updater.download();
  expect(await readFile(installer?.path ?? "", "utf8")).toBe("package");
  expect(installer?.sha512).toBe(createHash("sha512").update("package").digest("base64"));
  updater.quitAndInstall();
  expect(heard).toEqual(["1.3.0", installer?.path]);
});

it("keeps no file that is not the one that the feed names", async () => {
  for (const served of ["pockage", "pack", "package and more"]) {
    const { updater } = updaterFor("1.2.9", served, "package");
    await updater.check();
    await expect(updater.download()).rejects.toMatchObject({ code: "ERR_CHECKSUM_MISMATCH" });
    await expect(readFile(join(folder, "updates/Mivo.deb"))).rejects.toThrow();
  }
});

it("tells a server's refusal by its status", async () => {
  const { updater, heard } = updaterFor("1.3.0", "package");
  await updater.check();
  updater.configure({ feedUrl: "https://updates.test/gone" });
  await expect(updater.check()).rejects.toMatchObject({ statusCode: 404 });
  expect(heard).toEqual(["nothing"]);
});

it("orders versions", () => {
  const ordered = ["1.2.9", "1.10.0-alpha.2", "1.10.0-alpha.10", "1.10.0-beta.1", "1.10.0", "2.0.0"];
  expect(ordered.toReversed().sort(compareVersions)).toEqual(ordered);
  expect(compareVersions("1.2.3+a", "1.2.3+b")).toBe(0);
});

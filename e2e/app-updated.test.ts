import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startMivo } from "./mivo";

const root = join(import.meta.dirname, "..");

let app = "";
beforeAll(async () => {
  app = await mkdtemp(join(tmpdir(), "mivo-updated-"));
  await mkdir(join(app, "dist"));
  await cp(join(root, "dist/web"), join(app, "dist/web"), { recursive: true });
  for (const name of ["dist/main", "dist/runtime", "vendor", "resources", "package.json"])
    await symlink(join(root, name), join(app, name));
});
afterAll(() => rm(app, { recursive: true, force: true }));

/** Puts another build of the page in the place of the one that runs: each of its scripts has a new name. */
async function updatePage(): Promise<void> {
  const assets = join(app, "dist/web/assets");
  const scripts = (await readdir(assets)).filter((name) => name.endsWith(".js"));
  const renewed = (text: string) =>
    scripts.reduce((all, name) => all.replaceAll(name, name.replace(/.{3}\.js$/, "new.js")), text);
  for (const path of [join(app, "dist/web/index.html"), ...scripts.map((name) => join(assets, name))]) {
    await writeFile(path, renewed(await readFile(path, "utf8")));
    if (path.endsWith(".js")) await rename(path, renewed(path));
  }
}

it("is loaded anew when a part that it needs went away with an update", async () => {
  const mivo = await startMivo({ appPath: app });
  const languages = mivo.page.getByRole("combobox", { name: "Language" });
  await languages.waitFor();
  await updatePage();
  await mivo.page.evaluate(() => Object.assign(window, { isOldPage: true }));
  await languages.selectOption("nb-NO");
  // It says why, and reloads by itself after a few seconds.
  await mivo.page.getByRole("combobox", { name: "Språk" }).waitFor();
  expect(await mivo.page.evaluate(() => "isOldPage" in window)).toBe(false);
  await mivo.stop();
});

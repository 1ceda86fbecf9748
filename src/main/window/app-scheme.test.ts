import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { isAppPageUrl } from "../app/page-url";
import { APP_PAGE_CSP, createSchemeHandler, type PageSource, webSource } from "./app-scheme";

let folder = "";
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-scheme-"));
  await mkdir(join(folder, "web/assets"), { recursive: true });
  await writeFile(join(folder, "web/index.html"), "the page");
  await writeFile(join(folder, "web/assets/a b.js"), "a script");
  await writeFile(join(folder, "web/worklet.js"), "a script by a fixed name");
  await writeFile(join(folder, "secret.txt"), "a secret");
  await symlink(join(folder, "secret.txt"), join(folder, "web/assets/link.js"));
});
afterAll(() => rm(folder, { recursive: true }));

const readAddress = async (url: string) => new Response(await readFile(fileURLToPath(url)));
const ask = (source: PageSource, url: string, fetch: (url: string) => Promise<Response>) =>
  createSchemeHandler(source, fetch)(new Request(url));

describe("a bundle", () => {
  it.each([
    ["mivo://app/", "the page"],
    ["mivo://app/assets/a%20b.js", "a script"],
    ["mivo://app/assets/a%20b.js?v=2", "a script"],
    ["mivo://app/assets", "the page"],
    ["mivo://app/chats/7", "the page"],
    ["mivo://app/%2e%2e/secret.txt", "the page"],
    ["mivo://app/..%2fsecret.txt", "the page"],
    ["mivo://app/assets/link.js", "the page"],
    ["mivo://app/%E0%A4%A", "the page"],
    ["mivo://other/assets/a%20b.js", ""],
  ])("answers %s with %j, under the page's policy", async (url, text) => {
    const response = await ask({ kind: "bundle", root: join(folder, "web") }, url, readAddress);
    expect(await response.text()).toBe(text);
    expect(response.status).toBe(text ? 200 : 404);
    expect(response.headers.get("Content-Security-Policy")).toBe(APP_PAGE_CSP);
  });

  it("lets the browser keep only what never changes under its name", async () => {
    const source: PageSource = { kind: "bundle", root: join(folder, "web") };
    const kept = async (path: string) =>
      (await ask(source, `mivo://app${path}`, readAddress)).headers.has("Cache-Control");
    // A file that an update took away is answered with the page.
    const paths = ["/", "/assets/a%20b.js", "/worklet.js", "/assets/gone.js", "/assets"];
    expect(await Promise.all(paths.map(kept))).toEqual([false, true, false, false, false]);
  });

  it("finds the files that an update brings while the page is open", async () => {
    const root = join(folder, "updated");
    const handle = createSchemeHandler({ kind: "bundle", root }, readAddress);
    const read = async (path: string) => (await handle(new Request(`mivo://app${path}`))).text();
    const build = async (version: string) => {
      await rm(root, { recursive: true, force: true });
      await mkdir(root);
      await writeFile(join(root, "index.html"), `page ${version}`);
      await writeFile(join(root, `${version}.js`), `script ${version}`);
    };
    await build("1");
    expect([await read("/"), await read("/1.js")]).toEqual(["page 1", "script 1"]);
    await build("2");
    expect([await read("/2.js"), await read("/"), await read("/1.js")]).toEqual([
      "script 2",
      "page 2",
      "page 2",
    ]);
  });

  it("fails as the network does when there is none", async () => {
    const answer = ask({ kind: "bundle", root: join(folder, "none") }, "mivo://app/a.js", readAddress);
    await expect(answer).rejects.toMatchObject({ code: "ENOENT", path: join(folder, "none/index.html") });
  });
});

it("passes a developer's server on, under the page's own policy", async () => {
  const server = async (url: string) =>
    new Response(url, { status: 201, headers: { "Content-Security-Policy": "default-src *", "X-A": "1" } });
  const response = await ask(
    { kind: "dev", url: "http://127.0.0.1:5173/old" },
    "mivo://app/a.ts?t=1",
    server,
  );
  expect(response.status).toBe(201);
  expect(await response.text()).toBe("http://127.0.0.1:5173/a.ts?t=1");
  expect([...response.headers]).toEqual(
    expect.arrayContaining([
      ["content-security-policy", APP_PAGE_CSP],
      ["x-a", "1"],
    ]),
  );
});

it.each([
  [["mivo", "/app"], false, { kind: "bundle", root: "/app/dist/web" }],
  [
    ["mivo", "/app", "--dev-url=http://127.0.0.1:1/?a=b"],
    false,
    { kind: "dev", url: "http://127.0.0.1:1/?a=b" },
  ],
  [["mivo", "/app", "--dev-url=http://127.0.0.1:1"], true, { kind: "bundle", root: "/app/dist/web" }],
  [
    ["mivo", "/app", "--hidden", "--dev-url=http://127.0.0.1:1"],
    false,
    { kind: "bundle", root: "/app/dist/web" },
  ],
])("takes the page from where %j says (packaged: %s)", (argv, packaged, source) => {
  expect(webSource(argv, "/app", packaged)).toEqual(source);
});

it.each(["--dev-url", "--dev-url=", "--dev-url=file:///etc", "--dev-url=http://"])(
  "refuses %s",
  (argument) => {
    expect(() => webSource(["mivo", "/app", argument], "/app", false)).toThrow("--dev-url=");
  },
);

it.each([
  ["mivo://app/index.html#/x", true],
  ["mivo://other/", false],
  ["https://app/", false],
  ["mivo", false],
])("knows whether %s is the app's page", (url, page) => {
  expect(isAppPageUrl(url)).toBe(page);
});

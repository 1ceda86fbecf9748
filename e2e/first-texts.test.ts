import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { PAGE_CATALOGS } from "../src/web/i18n/testing";

const WEB = join(import.meta.dirname, "../dist/web");

it("has every text of its first files when the page begins, in each language", async () => {
  const page = readFileSync(join(WEB, "index.html"), "utf8");
  const files = readdirSync(join(WEB, "assets"));
  const code = files.filter((name) => name.endsWith(".js") && page.includes(name));
  const quoted = code.flatMap((name) => [
    ...readFileSync(join(WEB, "assets", name), "utf8").matchAll(/(["'`])([\w.]+)\1(?!:)/g),
  ]);
  const named = new Set(quoted.map(([, , text = ""]) => text).filter((text) => text in PAGE_CATALOGS.en));
  expect(named.size).toBeGreaterThan(200);

  const texts = files.filter((name) => name.startsWith("first-") && !page.includes(name));
  expect(texts).toHaveLength(Object.keys(PAGE_CATALOGS).length);
  for (const name of texts) {
    const [catalog = {}] = Object.values<object>(await import(join(WEB, "assets", name)));
    expect([...named].filter((key) => !(key in catalog))).toEqual([]);
    expect(Object.keys(catalog).length).toBeLessThan(Object.keys(PAGE_CATALOGS.en).length / 2);
  }
});

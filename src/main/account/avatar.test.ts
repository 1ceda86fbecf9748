import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { createAvatarCache } from "./avatar";

it("keeps a picture, but nothing that is none or that comes after a sign-out", async () => {
  const folder = await mkdtemp(join(tmpdir(), "avatar-"));
  const answers: Record<string, () => Response> = {
    good: () => new Response("png", { headers: { "content-type": "image/png; charset=binary" } }),
    script: () => new Response("<svg/>", { headers: { "content-type": "image/svg+xml" } }),
    empty: () => new Response("", { headers: { "content-type": "image/png" } }),
    long: () => new Response("x".repeat(1024 * 1024 + 1), { headers: { "content-type": "image/png" } }),
  };
  const fetch = vi.fn(async (url: string) => answers[url]?.() ?? Response.error());
  const file = join(folder, "avatar.json");
  const { load, clear } = createAvatarCache(file, fetch);
  for (const url of ["script", "empty", "long", "gone"]) expect(await load(url)).toBeNull();
  await expect(readFile(file)).rejects.toThrow("ENOENT");
  const picture = `data:image/png;base64,${btoa("png")}`;
  expect([await load("good"), await load("good")]).toEqual([picture, picture]);
  expect(fetch).toHaveBeenCalledTimes(5);

  await clear();
  fetch.mockImplementationOnce(async () => {
    await clear();
    return answers.good?.() ?? Response.error();
  });
  await load("good");
  await expect(readFile(file)).rejects.toThrow("ENOENT");
  await rm(folder, { recursive: true });
});

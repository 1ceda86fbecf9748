import { writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { StoredRecord } from "@mivo/shared/runtime/protocol/tools/records";
import { afterAll, beforeAll, expect, it } from "vitest";
import { connectRuntime } from "./connect-runtime";
import { pressUntil } from "./press-until";
import { type SignedInMivo, startSignedInMivo } from "./signed-in";

const sharp = createRequire(import.meta.url)("sharp");

let mivo: SignedInMivo;

beforeAll(async () => {
  mivo = await startSignedInMivo();
});
afterAll(() => mivo?.stop());

const composer = () => mivo.page.getByRole("textbox", { name: "Message Ana" });
const button = (name: string) => mivo.page.getByRole("button", { name, exact: true });
const ready = () => mivo.page.getByText("Ready", { exact: true });
async function choose(files: Readonly<Record<string, Buffer>>) {
  const paths = Object.keys(files).map((name) => join(mivo.folder, name));
  for (const [name, data] of Object.entries(files)) await writeFile(join(mivo.folder, name), data);
  // The composer's own; the chat has another one for what its coworker asks for.
  await mivo.page.getByLabel("Upload files").last().setInputFiles(paths);
}
async function send() {
  await button("Send").and(mivo.page.locator(":enabled")).waitFor();
  await composer().press("Enter");
}

it("sends a large picture, holds back a broken one with a word, and opens what was sent", async () => {
  const size = { width: 8000, height: 6250 };
  const photo = await sharp({ create: { ...size, channels: 3, background: "teal" } })
    .jpeg()
    .toBuffer();
  await composer().waitFor();
  await choose({ "sea.jpg": photo, "broken.png": Buffer.from("nothing") });
  await mivo.page.getByText("The file’s contents don’t match its format.").waitFor();
  await ready().waitFor();
  await composer().fill("files");
  expect(await button("Send").isEnabled()).toBe(false);
  await button("Remove broken.png").click();
  await send();

  await mivo.page.getByText("a picture, image/jpeg").waitFor();
  await button("Open image: sea.jpg").click();
  const large = mivo.page.getByRole("dialog").getByRole("img", { name: "sea.jpg" });
  await expect
    .poll(() => large.evaluate((picture: HTMLImageElement) => picture.complete && picture.naturalWidth))
    .toBe(1568);
  await mivo.page.keyboard.press("Escape");
  expect(await mivo.page.getByRole("dialog").count()).toBe(0);
});

it("answers a coworker's request for a file, without a word and over the end of the Runtime", async () => {
  await composer().fill("need receipt.pdf");
  await send();
  const card = mivo.page.getByRole("region", { name: "Add receipt.pdf to this chat" });
  await card.waitFor();
  await choose({ "receipt.pdf": Buffer.concat([Buffer.from("%PDF-1.7"), Buffer.alloc(12_000_000)]) });
  await mivo.killRuntime();
  await ready().waitFor();
  await send();
  const sent = mivo.page.getByRole("listitem").filter({ hasText: "receipt.pdf" });
  await pressUntil(button("Try again"), () => sent.getByText("PDF", { exact: true }).isVisible());
  await expect.poll(() => card.count()).toBe(0);
});

it("says which files went with a page that ended, sends without them, and takes them again", async () => {
  await composer().fill("files");
  // The page ends in the very moment in which the file is chosen, and so do two of the same name.
  await mivo.page
    .getByLabel("Upload files")
    .last()
    .evaluate((input: HTMLInputElement) => {
      const files = new DataTransfer();
      for (const name of ["film.txt", "image.txt", "image.txt"])
        files.items.add(new File([new Uint8Array(5_000_000)], name, { type: "text/plain" }));
      input.files = files.files;
      input.dispatchEvent(new Event("change", { bubbles: true }));
      location.reload();
    })
    .catch(() => {});
  await mivo.page.getByText("Mivo needs film.txt again").waitFor();
  expect(await button("Remove image.txt").count()).toBe(2);
  expect(await composer().inputValue()).toBe("files");
  await send();
  await mivo.page.getByText("No file came with your message.").waitFor();

  await choose({ "film.txt": Buffer.from("A film") });
  await ready().waitFor();
  expect(await button("Remove film.txt").count()).toBe(1);
  await button("Remove image.txt").first().click();
  await button("Remove image.txt").click();
  await composer().fill("files");
  await send();
  await mivo.page.getByText("the file film.txt, 6 bytes").waitFor();
});

it("waits for what another page brings, for as long as that lives", async () => {
  await composer().fill("files of another page");
  const runtime = await connectRuntime(mivo.page);
  const draft = async () => {
    const { records } = await runtime.call("records_list", { collection: "drafts" });
    return (records as readonly StoredRecord[]).find(({ value }) =>
      JSON.stringify(value).includes("files of another page"),
    );
  };
  await expect.poll(draft).toBeDefined();
  const { id = "", value } = (await draft()) ?? {};
  const other = await mivo.page.evaluateHandle(() => {
    const life = new AbortController();
    const ended = new Promise((resolve) => life.signal.addEventListener("abort", resolve));
    void navigator.locks.request("mivo.page:other", () => ended);
    return life;
  });
  const arriving = [{ id: "1", name: "phone.png", page: "other" }];
  await runtime.call("records_put", { collection: "drafts", id, value: { ...(value as object), arriving } });
  await runtime.client.close();
  await mivo.page.getByText("Waiting to upload").waitFor();
  expect(await button("Send").isEnabled()).toBe(false);
  await other.evaluate((life) => life.abort());
  await mivo.page.getByText("Mivo needs phone.png again").waitFor();
  expect(await button("Send").isEnabled()).toBe(true);
  await button("Remove phone.png").click();
});

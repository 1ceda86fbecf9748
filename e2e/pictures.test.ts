import { createRequire } from "node:module";
import { join } from "node:path";
import {
  ATTACHMENT_PREVIEW_MAX_BYTES,
  IMAGE_INLINE_MAX_BYTES,
} from "@mivo/shared/runtime/protocol/attachments";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { Purpose } from "../src/web/chat/attachments/picture-worker/prepare";
import { type ModulePage, startModulePage } from "./module-page";
import type {} from "./pictures-page";

const sharp = createRequire(import.meta.url)("sharp");

let started: ModulePage;
beforeAll(async () => {
  started = await startModulePage(join(import.meta.dirname, "pictures-page.ts"));
  await started.page.goto(started.address);
});
afterAll(() => started?.close());

const noise = { type: "gaussian", mean: 128, sigma: 60 };
const picture = (width: number, height: number, format: string): Promise<Buffer> =>
  sharp({ create: { width, height, channels: 3, noise } })
    .toFormat(format)
    .toBuffer();
const prepare = (data: Buffer, mediaType: string, purpose: Purpose) =>
  started.page.evaluate(([base64, type, to]) => window.prepared(base64, type, to), [
    data.toString("base64"),
    mediaType,
    purpose,
  ] as const);

it("makes a small JPEG of a picture", async () => {
  const preview = await prepare(await picture(1200, 900, "png"), "image/png", "preview");
  expect(preview).toMatchObject({ type: "image/jpeg", width: 256, height: 192 });
  expect(preview?.bytes).toBeLessThanOrEqual(ATTACHMENT_PREVIEW_MAX_BYTES);
});

it("sends a large picture smaller, and one that is small enough as it is", async () => {
  const large = await prepare(await picture(4000, 3000, "jpeg"), "image/jpeg", "sending");
  expect(large).toMatchObject({ type: "image/jpeg", width: 1568, height: 1176 });
  expect(await prepare(await picture(1200, 900, "jpeg"), "image/jpeg", "sending")).toBeNull();
});

it("shrinks what still is too large for one request", async () => {
  const png = await prepare(await picture(2000, 2000, "png"), "image/png", "sending");
  expect(png?.type).toBe("image/png");
  expect(png?.bytes).toBeLessThanOrEqual(IMAGE_INLINE_MAX_BYTES);
});

it("fails for what is no picture", async () => {
  await expect(prepare(Buffer.from("Dear"), "image/png", "preview")).rejects.toThrow();
});

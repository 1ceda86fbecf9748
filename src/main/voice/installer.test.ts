/*
 * Runs the installer against a real temporary folder, with a map of contents by URL in place of
 * the network. The fake fetch records its requests, serves ranges, and can break once or call a
 * hook before a piece, so the tests can tell what was downloaded, resumed or reused. Several
 * installers made in one test share the same folder, and so act like later starts of the program.
 * The folder and the shared variables are set anew before each test.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdtemp, readdir, readFile, rename, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { packTar } from "@mivo/shared/values/tar";
import { type VoiceId, VoiceIdSchema } from "@mivo/shared/voice/contract";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { PinnedFetch } from "../files/pinned-download";
import { createVoiceInstaller } from "./installer";
import { type ReleaseDownload, type VoiceRelease, VoiceReleaseSchema } from "./release";

const program = Buffer.from("#!/bin/sh\n");
/** What the servers have. */
const served = new Map<string, Buffer>();

/**
 * The size and digest are fixed here, so putting other bytes under the same URL later gives a
 * download that does not match its pin.
 */
function pin(path: string, content: Buffer): ReleaseDownload {
  const url = `https://models.mivo.test/${path}`;
  served.set(url, content);
  const sha256 = createHash("sha256").update(content).digest("hex");
  return { path, size: content.length, sha256, url };
}

function createRelease(tag = "v0.10.0"): VoiceRelease {
  const archive = gzipSync(packTar([{ path: "bin/voice", content: program }]));
  // The program has no URL of its own, because it comes out of the archive.
  const { url: _, ...executable } = pin("bin/voice", program);
  // The large model takes seven pieces of 100,000 bytes, which leaves room to break or cancel in
  // the middle of it.
  const models = {
    kokoro: pin("kokoro/model.onnx", Buffer.alloc(700_000, 1)),
    other: pin("other", Buffer.alloc(9)),
  };
  // Heart, Puck and Alex share one model, so after one of them another needs just its style. A
  // style holds the voice's name and a full stop: "Puck." has 5 bytes.
  const voices = VoiceIdSchema.options.map((voice) => [
    voice,
    {
      model: ["Heart", "Puck", "Alex"].includes(voice) ? models.kokoro : models.other,
      style: pin(`styles/${voice}`, Buffer.from(`${voice}.`)),
    },
  ]);
  return VoiceReleaseSchema.parse({
    tag,
    protocol: 1,
    voices: Object.fromEntries(voices),
    platforms: { "linux-x64": { archive: pin("archive.tar.gz", archive), executable } },
    lexicon: pin("lexicon", Buffer.from("words")),
  });
}

let folder = "";
let requests: string[] = [];
/** Where the connection breaks, once. */
let breaksAt: number | null = null;
/** Called before each piece. */
let onPiece = async () => {};

/**
 * Stands in for the network. An unknown URL gives an empty body, not an error.
 */
const fetch: PinnedFetch = async (url, { headers, signal }) => {
  const range = headers?.Range;
  requests.push(`${new URL(url).pathname.slice(1)}${range ? ` ${range}` : ""}`);
  const content = served.get(url) ?? Buffer.alloc(0);
  // "bytes=300000-" starts at 300000; without a range the body starts at 0.
  const start = Number(range?.match(/\d+/)?.[0] ?? 0);
  // Taken when the request is made. The break clears the shared value as it happens, so the next
  // request gets through.
  const end = breaksAt;
  async function* body() {
    for (let at = start; at < content.length; at += 100_000) {
      // The hook runs before the signal is looked at, so an abort that it causes stops this piece
      // already.
      await onPiece();
      signal?.throwIfAborted();
      if (end !== null && at >= end) {
        breaksAt = null;
        throw new Error("The connection broke");
      }
      yield content.subarray(at, at + 100_000);
    }
  }
  // For the model resumed at 300000 this is "bytes 300000-699999/700000": the last position is
  // included, hence the minus one.
  const contentRange = range && `bytes ${start}-${content.length - 1}/${content.length}`;
  const given: Readonly<Record<string, string | undefined>> = { "content-range": contentRange };
  return { status: range ? 206 : 200, header: (name) => given[name] ?? null, body: body() };
};

const install = (release = createRelease(), freeBytes = 1e9, platform = "linux-x64") =>
  createVoiceInstaller({
    directory: join(folder, "voice"),
    release,
    platform,
    fetch,
    freeBytes: async () => freeBytes,
  });

/**
 * Agrees to exactly the size that was planned and waits for the end. The requests are emptied
 * after planning, so the list holds those of this download. A failed download shows in the status
 * and does not reject.
 */
async function download(installer: ReturnType<typeof install>, voice: VoiceId) {
  const plan = await installer.plan(voice);
  requests = [];
  const { decision, pending } = installer.download(voice, plan?.size);
  const reply = await decision;
  await pending;
  return { plan, reply, requests, status: await installer.status() };
}

/**
 * Gives names without their folders, so bin/voice is "voice". A folder that is not there counts as
 * empty.
 */
const filesLeft = async () => {
  const entries = await readdir(join(folder, "voice"), { recursive: true, withFileTypes: true }).catch(
    () => [],
  );
  return entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name);
};

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-voice-"));
  served.clear();
  requests = [];
  breaksAt = null;
  onPiece = async () => {};
});
afterEach(() => rm(folder, { recursive: true, force: true }));

it("installs the engine with the first voice, and of the next one only what is new", async () => {
  const installer = install();
  const first = await download(installer, "Heart");
  expect(first.plan?.first).toBe(true);
  expect(first.reply).toEqual({ ok: true });
  // The engine's archive and the lexicon come before the voice's own model and style. The program
  // is not asked for.
  expect(first.requests).toEqual(["archive.tar.gz", "lexicon", "kokoro/model.onnx", "styles/Heart"]);
  expect(first.status).toMatchObject({ phase: "idle", voice: "Heart", installed: ["Heart"] });
  const paths = await installer.paths("Heart");
  expect(await readFile(paths?.executable ?? "")).toEqual(program);
  // The mask takes off the file type bits and leaves the permissions: the owner may do everything,
  // others nothing.
  expect((await stat(paths?.executable ?? "")).mode & 0o777).toBe(0o700);
  expect(await filesLeft()).not.toContain("archive.tar.gz.part");

  const second = await download(installer, "Puck");
  // The model is there from Heart, so the plan is the 5 bytes of the style.
  expect(second).toMatchObject({ plan: { size: 5, first: false }, requests: ["styles/Puck"] });
  expect(second.status.installed).toEqual(["Heart", "Puck"]);
  expect(await installer.paths("Ingrid")).toBeNull();

  await installer.remove();
  expect(await filesLeft()).toEqual([]);
  expect(await installer.status()).toMatchObject({ phase: "idle", installed: [], reclaimableBytes: 0 });
});

it("downloads no more than the person agreed to, and one voice at a time", async () => {
  const installer = install();
  const size = (await installer.plan("Heart"))?.size ?? 0;
  // One byte too few is enough for a refusal, which brings the current plan with it and comes
  // before any request.
  const { decision } = installer.download("Heart", size - 1);
  expect(await decision).toEqual({ ok: false, error: "plan-changed", plan: { size, first: true } });
  expect(requests).toEqual([]);
  const running = installer.download("Heart", size);
  // The first download has not been awaited, so this call meets it while it runs.
  expect(await installer.download("Puck", 5).decision).toEqual({ ok: false, error: "busy" });
  await running.pending;
});

it("goes on where the connection broke, and begins anew after a wrong file", async () => {
  const release = createRelease();
  const { url } = release.voices.Heart.model;
  const right = served.get(url) ?? Buffer.alloc(0);
  const installer = install(release);
  // The model breaks after three pieces, and those 300,000 bytes stay for the next try. The
  // smaller files end before this position and are not touched by it.
  breaksAt = 300_000;
  expect((await download(installer, "Heart")).status).toMatchObject({ phase: "failed", error: "network" });
  // Same length, other bytes: the size still fits, so the digest has to find the fault.
  served.set(url, Buffer.alloc(right.length, 2));
  const wrong = await download(installer, "Heart");
  expect(wrong.requests).toEqual(["kokoro/model.onnx bytes=300000-"]);
  expect(wrong.status).toMatchObject({ phase: "failed", error: "verification" });
  served.set(url, right);
  const last = await download(installer, "Heart");
  // The model is asked for without a range, so nothing of the wrong file was kept. The archive and
  // the lexicon were installed by the first try and are not asked for again.
  expect(last.requests).toEqual(["kokoro/model.onnx", "styles/Heart"]);
  expect(last.status).toMatchObject({ phase: "idle", installed: ["Heart"] });
});

it("leaves nothing of a cancelled download", async () => {
  const installer = install();
  let cancelled: Promise<void> | undefined;
  onPiece = async () => {
    // Cancels once, when the model's first piece is due. It is not awaited here: if cancel waits
    // for the download to stop, the download would be waiting for cancel in turn.
    if (requests.at(-1) === "kokoro/model.onnx") cancelled ??= installer.cancel();
  };
  const { status } = await download(installer, "Heart");
  await cancelled;
  expect(status.phase).not.toBe("failed");
  expect(installer.snapshot()).toMatchObject({ phase: "idle", size: 0, installed: [] });
  // The program and the lexicon were complete before the cancel and stay; no partial file does.
  expect((await filesLeft()).toSorted()).toEqual(["lexicon", "voice"]);
});

it("moves over what an earlier release has, and removes the rest of that", async () => {
  await download(install(createRelease("v0.9.0")), "Heart");
  const { requests, status } = await download(install(), "Heart");
  // The lexicon, the model and the style are moved from the older release. The program is not, so
  // its archive is downloaded.
  expect(requests).toEqual(["archive.tar.gz"]);
  expect(status.installed).toEqual(["Heart"]);
  expect(await readdir(join(folder, "voice"))).toEqual(["v0.10.0"]);
});

it("uses no file that was changed", async () => {
  const installer = install();
  await download(installer, "Heart");
  const { style = "" } = (await installer.paths("Heart")) ?? {};
  // "Other." is as long as "Heart.", so the size alone would not show the change.
  await writeFile(style, "Other.");
  expect(await installer.paths("Heart")).toBeNull();
  expect((await installer.status()).installed).toEqual([]);
});

it("says what stands in the way of a download", async () => {
  // 1000 bytes are free, far less than the model's 700,000.
  expect((await download(install(createRelease(), 1000), "Heart")).status).toMatchObject({
    phase: "failed",
    error: "space",
  });
  const root = join(folder, "voice");
  // The real folder moves away and a link to it takes its place. The files would be reachable
  // through it, but the installer has to refuse.
  await rename(root, join(folder, "elsewhere"));
  await symlink(join(folder, "elsewhere"), root);
  const installer = install();
  const { pending } = installer.download("Heart");
  await pending;
  expect(installer.snapshot()).toMatchObject({ phase: "failed", error: "storage" });
  // Nothing was written through the link.
  expect(existsSync(join(folder, "elsewhere/v0.10.0/lexicon"))).toBe(false);
});

it("installs the engine without a voice for a phone call, and what calls take besides", async () => {
  const release = { ...createRelease(), calls: pin("calls", Buffer.from("packages")) };
  const installer = install(release);
  const path = await installer.ensureEngine();
  expect(await readFile(path ?? "")).toEqual(program);
  // The lexicon is missing from the requests: without a voice it is not needed.
  expect(requests).toEqual(["archive.tar.gz", "calls"]);
  expect(installer.snapshot()).toMatchObject({ phase: "idle", installed: [] });
  expect(await installer.ensureEngine()).toBe(path);

  await installer.remove();
  // The download is left running on purpose, so that the call for the engine comes in the middle
  // of it. Both have to succeed.
  const voice = installer.download("Heart").pending;
  expect(await installer.ensureEngine()).toBe(path);
  await voice;
  expect((await installer.status()).installed).toContain("Heart");
});

it("has no voices on a computer without an engine", async () => {
  // The release lists linux-x64 alone, so this platform finds no engine. The answers are null or
  // "unavailable", not exceptions.
  const installer = install(createRelease(), 1e9, "linux-arm64");
  expect((await installer.status()).available).toBe(false);
  expect(await installer.plan("Heart")).toBeNull();
  expect(await installer.download("Heart").decision).toEqual({ ok: false, error: "unavailable" });
  expect(await installer.ensureEngine()).toBeNull();
});

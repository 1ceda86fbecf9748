import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { DownloadFailure } from "@mivo/shared/values/download-failure";
import {
  EMPTY_VOICE_STATUS,
  type VoiceDownloadReply,
  type VoiceId,
  VoiceIdSchema,
  type VoicePlan,
  type VoiceStatus,
} from "@mivo/shared/voice/contract";
import {
  asMivo,
  fetchPinned,
  MODEL_HOSTS,
  type PinnedFetch,
  pinnedRequests,
  RELEASE_HOSTS,
} from "../files/pinned-download";
import { downloadFailureOf } from "../files/resumed-download";
import type { HostNetwork } from "../host";
import { reportMainError } from "../process/errors";
import { VoiceDownloadError } from "./download-file";
import type { VoiceFiles } from "./engine";
import { createVoiceInstallLayout } from "./install-layout";
import { findOlderReleases, folderBytes, removeOlderReleases } from "./older-releases";
import {
  type ReleaseDownload,
  type ReleaseFile,
  VOICE_RELEASE,
  type VoicePlatform,
  type VoiceRelease,
} from "./release";

interface InstallerOptions {
  /** The folder of all releases. */
  readonly directory: string;
  readonly release: VoiceRelease | null;
  /** System and processor, such as "linux-x64". */
  readonly platform: string;
  readonly fetch: PinnedFetch;
  readonly freeBytes?: () => Promise<number>;
}

interface VoiceDownload {
  readonly started: boolean;
  /** Comes as soon as it is known whether the install goes ahead. */
  readonly decision: Promise<VoiceDownloadReply>;
  /** Done once the install has ended. */
  readonly pending: Promise<void>;
}

export interface VoiceInstaller {
  /** With what lies on the disk now. */
  status(): Promise<VoiceStatus>;
  snapshot(): VoiceStatus;
  plan(voice: VoiceId): Promise<VoicePlan | null>;
  /** `size` is what the person agreed to: a plan that grew downloads nothing. */
  download(voice: VoiceId, size?: number): VoiceDownload;
  /** The engine alone, which is installed when it is missing; null when it cannot be had. */
  ensureEngine(): Promise<string | null>;
  paths(voice: VoiceId): Promise<VoiceFiles | null>;
  subscribe(listener: () => void): () => void;
  /** Stops a download and deletes what it left. */
  cancel(): Promise<void>;
  /** Deletes every voice. */
  remove(): Promise<void>;
  stop(): Promise<void>;
}

const NO_ENGINE: VoiceStatus = { ...EMPTY_VOICE_STATUS, available: false };
const UNAVAILABLE: VoiceDownloadReply = { ok: false, error: "unavailable" };
const GOES_AHEAD: VoiceDownloadReply = { ok: true };

export function createVoiceInstaller(options: InstallerOptions): VoiceInstaller {
  const { release, platform } = options;
  const engine = release?.platforms[platform as VoicePlatform];
  return release && engine ? createInstaller({ ...options, release, engine }) : NO_VOICES;
}

const nothing = async () => {};
const none = async () => null;

/** For a computer that has no voice engine. */
const NO_VOICES: VoiceInstaller = {
  status: async () => NO_ENGINE,
  snapshot: () => NO_ENGINE,
  plan: none,
  download: () => ({ started: false, decision: Promise.resolve(UNAVAILABLE), pending: Promise.resolve() }),
  ensureEngine: none,
  paths: none,
  subscribe: () => () => {},
  cancel: nothing,
  remove: nothing,
  stop: nothing,
};

/** Progress is told once for so many bytes. */
const PROGRESS_STEP = 262_144;

const totalSize = (files: readonly ReleaseFile[]) => files.reduce((sum, { size }) => sum + size, 0);

/** Why an install was aborted, where nobody cancelled it. */
const SHUTDOWN = new Error("Mivo quits");

const failureKind = (error: unknown, signal: AbortSignal): DownloadFailure =>
  signal.aborted ? "network" : downloadFailureOf(error);

interface Gate {
  readonly opened: Promise<void>;
  open(): void;
}

function createGate(): Gate {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open: () => open() };
}

interface InstallRun {
  readonly abort: AbortController;
  /** Opens once the engine is installed, or the install has ended. */
  readonly engine: Gate;
  readonly ended: Promise<void>;
}

type Decide = (reply: VoiceDownloadReply) => void;

interface ReadyOptions extends InstallerOptions {
  readonly release: VoiceRelease;
  readonly engine: { readonly archive: ReleaseDownload; readonly executable: ReleaseFile };
}

function createInstaller({
  directory,
  release,
  platform,
  engine,
  fetch,
  freeBytes,
}: ReadyOptions): VoiceInstaller {
  const { archive, executable } = engine;
  const { lexicon, voices, tag, calls } = release;
  /** All that a phone call takes. */
  const callFiles = calls ? [executable, calls] : [executable];
  const layout = createVoiceInstallLayout({
    root: directory,
    folder: join(directory, tag),
    platform: platform as VoicePlatform,
    ...(freeBytes && { freeBytes }),
  });
  const dataFiles = [
    lexicon,
    ...(calls ? [calls] : []),
    ...Object.values(voices).flatMap(({ model, style }) => [model, style]),
  ];

  const listeners = new Set<() => void>();
  let status = EMPTY_VOICE_STATUS;
  let running: InstallRun | null = null;
  let cleaning: Promise<void> | null = null;
  /** Folders of earlier releases that could not be removed yet. */
  let leftovers: readonly string[] = [];
  let removingLeftovers: Promise<void> | null = null;
  /** Raised by every stop, cancel and removal, so that what they overtook gives nothing. */
  let generation = 0;

  function update(changes: Partial<VoiceStatus>): void {
    const previous = status;
    status = { ...previous, ...changes };
    const isSmallStep =
      previous.phase === "downloading" &&
      status.phase === "downloading" &&
      previous.voice === status.voice &&
      previous.size === status.size &&
      Math.floor(previous.downloaded / PROGRESS_STEP) === Math.floor(status.downloaded / PROGRESS_STEP);
    if (!isSmallStep) for (const listener of listeners) listener();
  }

  /** The voices whose files are all here, and what the right files take. */
  async function findInstalled(): Promise<Pick<VoiceStatus, "installed" | "installedBytes">> {
    const sizes = new Map<string, number>();
    const isThere = async (file: ReleaseFile) => {
      const known = sizes.get(file.path);
      if (known !== undefined) return known > 0;
      const isRight = await layout.verify(file);
      sizes.set(file.path, isRight ? file.size : 0);
      return isRight;
    };
    const engineFiles = [await isThere(executable), await isThere(lexicon)];
    const installed: VoiceId[] = [];
    for (const voice of VoiceIdSchema.options) {
      const { model, style } = voices[voice];
      const files = [...engineFiles, await isThere(model), await isThere(style)];
      if (files.every(Boolean)) installed.push(voice);
    }
    return { installed, installedBytes: [...sizes.values()].reduce((sum, size) => sum + size, 0) };
  }

  const inspect = async () => ({
    ...(await findInstalled()),
    reclaimableBytes: await folderBytes(directory),
  });

  const removeOlder = async (folders: readonly string[]) => {
    leftovers = await removeOlderReleases(folders, executable, layout);
  };

  function removeLeftovers(): Promise<void> {
    removingLeftovers ??= removeOlder(leftovers).finally(() => {
      removingLeftovers = null;
    });
    return removingLeftovers;
  }

  /** What a voice still needs: files to download, and files that an earlier release has. */
  async function needsOf(voice: VoiceId) {
    const { model, style } = voices[voice];
    const first = !(await layout.verify(executable));
    const older = await findOlderReleases(directory, tag, executable);
    const downloads: ReleaseDownload[] = first ? [archive] : [];
    const reuse = new Map<string, string>();
    for (const file of [lexicon, model, style]) {
      if (await layout.verify(file)) continue;
      const folder = await layout.cachedRoot(file, older);
      if (folder === null) downloads.push(file);
      else reuse.set(file.path, folder);
    }
    return { first, older, downloads, reuse, size: totalSize(downloads) };
  }

  /** Moves all data of earlier releases over; gives the files that were counted on and did not come. */
  async function carryForward(
    older: readonly string[],
    reuse: ReadonlyMap<string, string>,
    signal: AbortSignal,
  ): Promise<readonly ReleaseDownload[]> {
    if (older.length === 0) return [];
    await layout.carryForward(dataFiles, older, reuse, signal);
    const missing: ReleaseDownload[] = [];
    for (const path of reuse.keys()) {
      const file = dataFiles.find((each) => each.path === path);
      if (file && !(await layout.verify(file))) missing.push(file);
    }
    return missing;
  }

  /** Downloads a file behind what is here already, and checks it. */
  async function receive(file: ReleaseDownload, offset: number, signal: AbortSignal): Promise<void> {
    update({ phase: "downloading" });
    try {
      await layout.receive(
        fetch,
        file,
        signal,
        (bytes) => update({ phase: "downloading", downloaded: offset + bytes }),
        () => {
          const downloaded = offset + file.size;
          update({ phase: downloaded < status.size ? "downloading" : "verifying", downloaded });
        },
      );
      if (file === archive) await layout.installArchive(archive, executable, signal);
      else if (!(await layout.movePartial(file, signal))) throw new VoiceDownloadError("verification");
    } catch (error) {
      if (!signal.aborted && failureKind(error, signal) === "verification") await layout.removePartial(file);
      throw error;
    }
  }

  async function install(
    voice: VoiceId,
    agreed: number | undefined,
    decide: Decide,
    { abort: { signal }, engine: engineReady }: InstallRun,
  ): Promise<void> {
    await removingLeftovers;
    const { first, older, reuse, size, ...needs } = await needsOf(voice);
    if (!first) engineReady.open();
    signal.throwIfAborted();
    const refuseOver = (plan: VoicePlan) => decide({ ok: false, error: "plan-changed", plan });
    if (agreed !== undefined && size !== agreed) return refuseOver({ first, size });

    const downloads = [...needs.downloads];
    // The files of an earlier release move only once this one can use them.
    if (!first) downloads.push(...(await carryForward(older, reuse, signal)));
    if (downloads.length === 0) {
      if (older.length > 0) {
        await removeOlder(older);
        update(await inspect());
      }
      return decide(GOES_AHEAD);
    }
    const found = await findInstalled();
    signal.throwIfAborted();
    let total = totalSize(downloads);
    if (agreed !== undefined && total > agreed) return refuseOver({ first, size: total });
    update({ ...found, phase: "downloading", voice, size: total, downloaded: 0, error: undefined });
    const countsOnOlder = first && reuse.size > 0;
    if (!countsOnOlder) decide(GOES_AHEAD);
    await layout.requireSpace(downloads, first ? executable.size : 0);

    let offset = 0;
    // The list may grow while it is worked through.
    for (const file of downloads) {
      signal.throwIfAborted();
      await receive(file, offset, signal);
      offset += file.size;
      if (file !== archive) continue;
      engineReady.open();
      const missing = await carryForward(older, reuse, signal);
      if (!countsOnOlder) continue;
      const more = totalSize(missing);
      if (more > 0 && agreed !== undefined) {
        update({ phase: "idle", size: 0, downloaded: 0, ...(await findInstalled()) });
        return refuseOver({ first: false, size: total - archive.size + more });
      }
      downloads.push(...missing);
      await layout.requireSpace(downloads.slice(1), 0);
      total += more;
      update({ size: total });
      decide(GOES_AHEAD);
    }
    await removeOlder(older);
    const now = await inspect();
    if (!signal.aborted) update({ ...now, phase: "idle", voice });
  }

  async function installEngine({ abort: { signal } }: InstallRun): Promise<void> {
    await removingLeftovers;
    signal.throwIfAborted();
    const downloads: ReleaseDownload[] = [];
    if (!(await layout.verify(executable))) downloads.push(archive);
    if (calls && !(await layout.verify(calls))) downloads.push(calls);
    if (downloads.length === 0) return;
    await layout.requireSpace(downloads, downloads.includes(archive) ? executable.size : 0);
    const size = totalSize(downloads);
    update({ phase: "downloading", size, downloaded: 0, voice: undefined, error: undefined });
    let offset = 0;
    for (const file of downloads) {
      await receive(file, offset, signal);
      offset += file.size;
    }
  }

  /** There is one install at a time, and whoever waits for it waits until it has cleared up. */
  function run(work: (own: InstallRun) => Promise<void>): InstallRun {
    const engineReady = createGate();
    const end = createGate();
    const own: InstallRun = { abort: new AbortController(), engine: engineReady, ended: end.opened };
    running = own;
    void work(own).finally(() => {
      running = null;
      engineReady.open();
      end.open();
    });
    return own;
  }

  async function showFailure(
    error: unknown,
    voice: VoiceId,
    agreed: number | undefined,
    signal: AbortSignal,
  ) {
    if (!signal.aborted)
      reportMainError(new Error("Voice install failed", { cause: error }), { site: "main.voice.install" });
    const found = await inspect().catch((cause) => {
      const problem = new Error("Voice files could not be inspected", { cause });
      reportMainError(problem, { site: "main.voice.install-status" });
    });
    update({
      phase: "failed",
      voice,
      error: failureKind(error, signal),
      ...(agreed !== undefined && { size: agreed }),
      ...found,
    });
  }

  /** Ends what runs, then cleans up, one after the other. */
  function cleanUp(work: () => Promise<void>): Promise<void> {
    generation += 1;
    layout.invalidateProofs();
    running?.abort.abort();
    const previous = cleaning;
    const own = (async () => {
      await previous?.catch((cause) => {
        reportMainError(new Error("Previous Voice cleanup failed", { cause }), {
          site: "main.voice.cleanup",
        });
      });
      await running?.ended;
      await removingLeftovers;
      layout.invalidateProofs();
      await work();
      const now = await inspect();
      update({ ...now, phase: "idle", size: 0, downloaded: 0, error: undefined, voice: undefined });
    })().finally(() => {
      if (cleaning === own) cleaning = null;
    });
    cleaning = own;
    return own;
  }

  return {
    async status() {
      if (leftovers.length > 0 && !running && !cleaning) await removeLeftovers();
      return { ...status, ...(await inspect()) };
    },
    snapshot: () => status,
    async plan(voice) {
      if (cleaning) return null;
      const { size, first } = await needsOf(voice);
      return { size, first };
    },
    download(voice, size) {
      if (cleaning)
        return { started: false, decision: Promise.resolve(UNAVAILABLE), pending: Promise.resolve() };
      if (running) {
        const decision = Promise.resolve<VoiceDownloadReply>({ ok: false, error: "busy" });
        return { started: false, decision, pending: running.ended };
      }
      let decide: Decide = () => {};
      const decision = new Promise<VoiceDownloadReply>((resolve) => {
        decide = resolve;
      });
      const { ended } = run(async (own) => {
        const { signal } = own.abort;
        try {
          await install(voice, size, decide, own);
        } catch (error) {
          if (signal.aborted && signal.reason !== SHUTDOWN) return decide(UNAVAILABLE);
          await showFailure(error, voice, size, signal);
          decide(GOES_AHEAD);
        }
      });
      return { started: true, decision, pending: ended };
    },
    async ensureEngine() {
      const started = generation;
      const find = async () => {
        for (const file of callFiles) if (!(await layout.verify(file))) return null;
        return generation === started ? layout.path(executable) : null;
      };
      try {
        if (cleaning) return null;
        let found = await find();
        // A voice that is being installed brings the engine early on, but not all that calls take.
        for (const step of running ? [running.engine.opened, running.ended] : []) {
          if (found) break;
          await step;
          found = await find();
        }
        if (found || running || generation !== started) return found;
        const own = run(async (engineRun) => {
          try {
            await installEngine(engineRun);
          } catch (cause) {
            const error = new Error("Phone call voice engine could not be installed", { cause });
            if (!engineRun.abort.signal.aborted) reportMainError(error, { site: "main.voice.install" });
          }
          if (status.phase === "downloading" || status.phase === "verifying")
            update({ phase: "idle", size: 0, downloaded: 0, ...(await inspect()) });
        });
        await own.ended;
        return await find();
      } catch (cause) {
        const error = new Error("Phone call voice engine could not be prepared", { cause });
        reportMainError(error, { site: "main.voice.install" });
        return null;
      }
    },
    async paths(voice) {
      if (cleaning) return null;
      const started = generation;
      const { model, style } = voices[voice];
      try {
        for (const file of [executable, lexicon, model, style]) if (!(await layout.verify(file))) return null;
        if (generation !== started) return null;
        const path = layout.path;
        return {
          executable: path(executable),
          lexicon: path(lexicon),
          model: path(model),
          style: path(style),
        };
      } catch (cause) {
        reportMainError(new Error("Voice files could not be verified", { cause }), {
          site: "main.voice.verify",
        });
        return null;
      }
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    cancel: () =>
      cleanUp(async () => {
        for (const file of [archive, executable, ...dataFiles]) await layout.removePartial(file);
      }),
    remove: () =>
      cleanUp(async () => {
        await rm(directory, { recursive: true, force: true });
        leftovers = [];
      }),
    async stop() {
      generation += 1;
      running?.abort.abort(SHUTDOWN);
      await running?.ended;
    },
  };
}

/** The voices of this computer, downloaded from where this build says. */
export function createDesktopVoiceInstaller(
  userData: string,
  network: Pick<HostNetwork, "request">,
  version: string,
): VoiceInstaller {
  const request = pinnedRequests(network);
  return createVoiceInstaller({
    directory: join(userData, "voice"),
    release: VOICE_RELEASE,
    platform: `${process.platform}-${process.arch}`,
    fetch(address, options) {
      const hosts = RELEASE_HOSTS.includes(new URL(address).hostname) ? RELEASE_HOSTS : MODEL_HOSTS;
      return fetchPinned(request, address, asMivo(options, version), hosts);
    },
  });
}

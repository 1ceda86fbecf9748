/*
 * Manages one driver module that is loaded on demand: `prepare` loads and starts it, requests
 * reach it only once it is loaded, and `stop` and `restore` end it and make room for another.
 * Callers at the same time share the promises in `loading`, `starting` and `stopped`. `generation`
 * changes with a restore, so that work begun before a stop cannot carry on with a later driver.
 * Permissions are looked up and asked for on macOS alone.
 */
import type { ComputerUsePermissionState } from "@mivo/shared/bridge/computer-use";
import type { NativePrepareParams, NativePrepareResult } from "@mivo/shared/runtime/computer-use";
import { reportMainError } from "../process/errors";

export interface MacComputerPermissions {
  readonly accessibility: boolean;
  readonly screenRecording: boolean;
}

/** A program with windows, as the driver tells of it. */
export interface RunningApp {
  readonly running: boolean;
  readonly pid: number;
  /** On Windows the path of the program. */
  readonly bundleId?: string | undefined;
  readonly name: string;
  readonly launchPath?: string | undefined;
}

/** A browser that the driver wants to use. */
export interface AuthorizeRequest {
  readonly resourceJson: string;
  readonly expiresUnixMs: number;
}
export type Authorize = (request: AuthorizeRequest, apps: readonly RunningApp[]) => Promise<boolean>;

/** The driver as its module gives it. */
export interface EmbeddedDriver {
  start(): Promise<unknown>;
  stop(): Promise<unknown>;
  destroy(): unknown;
  /** On macOS alone, like the two after `listApps`. */
  requestPermissions?(prompt: boolean): Promise<unknown>;
  listApps?(): Promise<readonly RunningApp[]>;
  permissions?(): Promise<MacComputerPermissions & { readonly restart: boolean }>;
  dismissRestartPrompt?(): unknown;
  resetSessions?(): Promise<unknown>;
  request?(method: string, params: unknown, channel?: string): Promise<unknown>;
}

interface DriverOptions {
  readonly platform: NodeJS.Platform;
  readonly enabled: boolean;
  readonly load: (authorize: Authorize) => Promise<EmbeddedDriver>;
  readonly authorize: Authorize;
  /** Whether the person has read what a coworker may do then. */
  readonly explain: () => Promise<boolean>;
  /**
   * Used by `permissions` when no driver is loaded or the loaded one cannot tell.
   */
  readonly macPermissions?: (() => Promise<MacComputerPermissions>) | undefined;
}

const NOT_READY: NativePrepareResult = { ready: false, explained: false };

/** The driver from its first use until Mivo ends. What was begun before a stop fails after it. */
export function createComputerUseDriver(options: DriverOptions) {
  const { platform, enabled } = options;
  // Kept after success, so later loads get the same module.
  let loading: Promise<EmbeddedDriver> | undefined;
  // Set only when the module has arrived and its generation is still the current one.
  let loaded: EmbeddedDriver | undefined;
  let starting: Promise<void> | undefined;
  let stopped: Promise<void> | undefined;
  // Work begun at 0 finds 1 after a stop and a restore, and fails although `stopped` is unset
  // again.
  let generation = 0;

  function requireGeneration(since: number): void {
    if (stopped || since !== generation) throw new Error("Computer-use host is stopping");
  }

  async function load(since: number): Promise<EmbeddedDriver> {
    requireGeneration(since);
    loading ??= options.load(options.authorize);
    // Remembered so that a late failure clears only its own load, not one begun after a restore.
    const own = loading;
    try {
      const driver = await own;
      // A stop may have come during the wait, so this is checked again before `loaded` is set.
      requireGeneration(since);
      loaded = driver;
      return driver;
    } catch (error) {
      // The next use tries again.
      if (loading === own && !loaded && !stopped) loading = undefined;
      throw error;
    }
  }

  async function start(since: number, prompt: boolean): Promise<void> {
    const driver = await load(since);
    if (platform === "darwin") await driver.requestPermissions?.(prompt);
    // Asking for permissions may take a while. Without this second check, a driver already being
    // ended could still be started.
    requireGeneration(since);
    await driver.start();
  }

  async function end(driver: Promise<EmbeddedDriver> | undefined): Promise<void> {
    // Waits for a load still under way, so that a module arriving after the stop is ended as well.
    // A failed load leaves nothing to end.
    const ending = await driver?.catch(() => undefined);
    try {
      await ending?.stop();
    } finally {
      // Runs even when stopping fails; that failure still reaches whoever awaits `stop`.
      ending?.destroy();
    }
  }

  return {
    async prepare(
      { explain, prompt }: NativePrepareParams,
      signal?: AbortSignal,
    ): Promise<NativePrepareResult> {
      if (!enabled || stopped) return NOT_READY;
      // Taken before the explanation, so that a start from here fails if the driver is stopped and
      // restored while the person reads.
      const since = generation;
      if (explain && !(await options.explain())) return NOT_READY;
      signal?.throwIfAborted();
      // Callers at the same time join one start, and the `prompt` of the first holds for all of
      // them. It is cleared once settled, so a failed start can be tried again.
      starting ??= start(since, prompt).finally(() => {
        starting = undefined;
      });
      await starting;
      // An abort does not end the shared start, it only makes this caller's preparation fail.
      signal?.throwIfAborted();
      return { ready: true, explained: explain };
    },
    async request(method: string, params: unknown, channel?: string): Promise<unknown> {
      if (!enabled || !loaded || stopped) throw new Error("Computer-use host is not ready");
      if (!loaded.request) throw new Error("Computer-use SDK has no tool bridge");
      return loaded.request(method, params, channel);
    },
    async rememberedApps(): Promise<readonly RunningApp[]> {
      try {
        // Does not load the driver: before its first use the list is simply empty.
        return (await loaded?.listApps?.()) ?? [];
      } catch (error) {
        reportMainError(error, { site: "main.cua-browsers" });
        return [];
      }
    },
    async permissions(): Promise<ComputerUsePermissionState> {
      if (platform !== "darwin") return { kind: "other" };
      try {
        const known = await loaded?.permissions?.();
        if (known) return { kind: "macos", ...known };
      } catch (error) {
        reportMainError(error, { site: "main.cua-permissions" });
      }
      // Reached when no driver is loaded or its own lookup failed. This source says nothing about
      // a restart, so `restart` is given as false.
      const permissions = await options.macPermissions?.().catch(() => undefined);
      if (!permissions) throw new Error("permissions unavailable");
      return { kind: "macos", ...permissions, restart: false };
    },
    /** Has the system ask: it asks only for a program that tries to use what it asks for. */
    async requestSetupPermission(ask: () => unknown): Promise<void> {
      if (!enabled || platform !== "darwin") return;
      // Loads the driver without starting it; if that fails, `ask` is not called.
      await load(generation);
      await ask();
    },
    async reviewPermissions(): Promise<void> {
      if (enabled && platform === "darwin") await loaded?.dismissRestartPrompt?.();
    },
    resetSessions: async (): Promise<void> => void (await loaded?.resetSessions?.()),
    stop(): Promise<void> {
      // Ends the load whether finished or not. Later calls get the same promise until `restore`.
      stopped ??= end(loading);
      return stopped;
    },
    /** Makes a stopped driver ready to be used again. */
    async restore(): Promise<void> {
      if (!stopped) return;
      // The old driver must be done ending first, but a failure in that does not prevent a new
      // use.
      await stopped.catch(() => {});
      // No await from here on, so nobody can see a state that is only half reset.
      generation++;
      loading = undefined;
      loaded = undefined;
      starting = undefined;
      stopped = undefined;
    },
  };
}

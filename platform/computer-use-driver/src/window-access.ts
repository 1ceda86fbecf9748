import type { Display } from "./display";
import type { Layer } from "./layers";
import type { Point } from "./pointer";
import { belongsTo, executableOf, readInstalledPrograms } from "./programs";
import { covers, type ScreenWindow, type ServerWindow, type Windows, wait } from "./windows";

export interface RunningProgram {
  readonly running: true;
  readonly pid: number;
  readonly name: string;
  readonly launchPath?: string;
}

export interface BrowserResource {
  readonly pid: number;
  readonly process_fingerprint: { readonly executable?: string };
}

export interface AccessOptions {
  /** Asked before a browser is read or used. */
  readonly mayUse: (browser: BrowserResource, programs: readonly RunningProgram[]) => Promise<boolean>;
  /** The application that this program works for: coworkers cannot use its windows. */
  readonly application: number;
  readonly environment: Readonly<Record<string, string | undefined>>;
}

/** The window in which a coworker acted or looked last. */
export interface Workplace {
  window: number | null;
}

/** Does something with a pointer's button or a key, once it is sure what gets it. */
export type Press = (act: () => void) => Promise<void>;

interface HiddenLayer extends Layer {
  readonly program: string;
}

/** Where clicks or keys go. */
interface Aim {
  /** What lies on the screen and gets them. */
  readonly find: () => Promise<number>;
  /** Whether a window would get them if it were in front. */
  readonly couldGet: (window: ScreenWindow) => boolean;
}

const OWN_WINDOW =
  "Mivo's own window is in front, which only the person uses. Call get_window_state for the window that you mean: it comes to the front when you act then.";
const MOVED =
  "Another window has come there in the middle of this, so it was not finished. Look at the screen before you go on.";
/** A program takes a moment to notice that it is in front. */
const RAISED_MS = 60;
/** Windows come and go while the person answers, or brings one to the front. */
const MAX_TRIES = 5;

/** Decides which windows a coworker reaches, and asks the person where it is theirs to decide. */
export function createWindowAccess({
  windows,
  display,
  mayUse,
  application,
  environment,
}: AccessOptions & { readonly windows: Windows; readonly display: Pick<Display, "alone"> }) {
  const installed = readInstalledPrograms(environment);
  const allowed = new Set<string | null>();
  const nameOf = (window: ScreenWindow) => installed(window.class).name;

  async function programs(): Promise<readonly RunningProgram[]> {
    const byPid = new Map<number, RunningProgram>();
    for (const window of await windows.list()) {
      const { pid } = window;
      // Mivo's own window may be one of the same browser's.
      if (pid === null || byPid.has(pid) || isOwn(window)) continue;
      const launchPath = executableOf(pid);
      const program = { running: true, pid, name: nameOf(window) } as const;
      byPid.set(pid, { ...program, ...(launchPath !== null && { launchPath }) });
    }
    return [...byPid.values()];
  }

  const isOwn = ({ pid, asksFor }: ServerWindow) =>
    [pid, asksFor].some((each) => each !== null && belongsTo(each, application));
  const isBrowser = (window: ServerWindow) => installed(window.class).isBrowser && !isOwn(window);
  const isRefused = (window: ServerWindow) =>
    isBrowser(window) && (window.pid === null || !allowed.has(executableOf(window.pid)));
  const isHidden = (window: ServerWindow) => isOwn(window) || isRefused(window);

  /** Whoever could press the buttons of Mivo's own windows could say yes in the person's place. */
  async function permit(window: ServerWindow): Promise<void> {
    if (isOwn(window)) throw new Error(OWN_WINDOW);
    if (!isRefused(window)) return;
    const { pid } = window;
    if (pid === null) throw new Error("This browser does not tell which program it is.");
    const executable = executableOf(pid);
    const resource = { pid, process_fingerprint: executable === null ? {} : { executable } };
    if (!(await mayUse(resource, await programs())))
      throw new Error(`The person has not allowed you to use ${nameOf(window)}.`);
    allowed.add(executable);
  }

  /** What gets an action now, if the coworker may use that. */
  async function permitted({ find }: Aim, place: Workplace): Promise<number> {
    const surface = await find();
    const window = await windows.behind(surface);
    if (!window) return surface;
    const before = place.window;
    // The question comes in a window of Mivo's. After it this one is to be in front again.
    place.window = window.id;
    try {
      await permit(window);
    } catch (error) {
      place.window = before;
      throw error;
    }
    return surface;
  }

  /**
   * The person may have come to Mivo meanwhile, to say yes to it for example: then the window that the coworker works in
   * comes to the front again.
   */
  async function leaveMivo({ find, couldGet }: Aim, place: Workplace, signal: AbortSignal): Promise<void> {
    const reached = await windows.behind(await find());
    if (!reached || !isOwn(reached)) return;
    const before = (await windows.list()).find(({ id }) => id === place.window);
    if (!before || !couldGet(before)) return;
    await permit(before);
    signal.throwIfAborted();
    await windows.activate(before.id);
    await wait(RAISED_MS);
  }

  /** All that belongs to one action goes to the window that gets the first of it, or nowhere. */
  function handFor(aim: Aim, place: Workplace, signal: AbortSignal): Press {
    let reached: number | undefined;
    const pressIn = (surface: number, act: () => void) =>
      display.alone(async () => {
        const isThere = (await aim.find()) === surface;
        signal.throwIfAborted();
        if (isThere) act();
        return isThere;
      });
    return async (act) => {
      for (let tries = 0; reached === undefined && tries < MAX_TRIES; tries++) {
        await leaveMivo(aim, place, signal);
        const surface = await permitted(aim, place);
        if (!(await pressIn(surface, act))) continue;
        reached = surface;
        return;
      }
      if (reached === undefined || !(await pressIn(reached, act))) throw new Error(MOVED);
    };
  }

  const pointAt = (at: Point): Aim => ({
    find: () => windows.surfaceAt(at),
    couldGet: (window) => window.visible && covers(window, at),
  });
  const keys: Aim = { find: windows.surfaceWithKeys, couldGet: () => true };

  return {
    programs,
    async windowOf(id: number, place?: Workplace): Promise<ScreenWindow> {
      const window = (await windows.list()).find((each) => each.id === id);
      if (!window) throw new Error(`There is no window ${id}; list_windows tells which there are.`);
      await permit(window);
      if (place) place.window = id;
      return window;
    },
    pointerAt: (at: Point, place: Workplace, signal: AbortSignal) => handFor(pointAt(at), place, signal),
    /** Where something that is dragged may be let go; it passes over other windows on its way. */
    async dropAt(to: Point, signal: AbortSignal): Promise<Press> {
      const below = async () => windows.behind(await windows.surfaceAt(to));
      const target = await below();
      if (target) await permit(target);
      return (act) =>
        display.alone(async () => {
          const window = await below();
          signal.throwIfAborted();
          if (window && isHidden(window)) throw new Error(MOVED);
          act();
        });
    },
    keyboard: (place: Workplace, signal: AbortSignal) => handFor(keys, place, signal),
    /** What a picture of the screen leaves out: Mivo's own windows, and browsers that the person has not allowed. */
    async hiddenAmong(layers: readonly Layer[]): Promise<readonly HiddenLayer[]> {
      const all = await windows.list();
      const owners = await Promise.all(layers.map(({ id }) => windows.behind(id, all)));
      return layers.flatMap((layer, index) => {
        const window = owners[index];
        if (!window || !isHidden(window)) return [];
        return { ...layer, program: isOwn(window) ? "Mivo" : nameOf(window) };
      });
    },
    /** What a page is called can say a lot: a browser's titles show once it is allowed. */
    list: async (): Promise<readonly ScreenWindow[]> =>
      (await windows.list()).map((window) => {
        const { frame: _, asksFor: __, ...shown } = window;
        return isRefused(window) ? { ...shown, title: nameOf(window) } : shown;
      }),
    forget: (): void => allowed.clear(),
  };
}

import type { Box } from "./display";
import type { Point } from "./pointer";
import { belongsTo, executableOf, readInstalledPrograms } from "./programs";
import { covers, overlap, type ScreenWindow, type Windows, wait } from "./windows";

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

const OWN_WINDOW =
  "Mivo's own window is in front, which only the person uses. Call get_window_state for the window that you mean: it comes to the front when you act then.";
/** A program takes a moment to notice that it is in front. */
const RAISED_MS = 60;

/** Decides which windows a coworker reaches, and asks the person where it is theirs to decide. */
export function createWindowAccess({
  windows,
  mayUse,
  application,
  environment,
}: AccessOptions & { readonly windows: Windows }) {
  const installed = readInstalledPrograms(environment);
  const allowed = new Set<string | null>();
  const nameOf = (window: ScreenWindow) => installed(window.class).name;

  async function programs(): Promise<readonly RunningProgram[]> {
    const byPid = new Map<number, RunningProgram>();
    for (const window of await windows.list()) {
      const { pid } = window;
      if (pid === null || byPid.has(pid)) continue;
      const launchPath = executableOf(pid);
      const program = { running: true, pid, name: nameOf(window) } as const;
      byPid.set(pid, { ...program, ...(launchPath !== null && { launchPath }) });
    }
    return [...byPid.values()];
  }

  const isOwn = ({ pid }: ScreenWindow) => pid !== null && belongsTo(pid, application);
  const isBrowser = (window: ScreenWindow) => installed(window.class).isBrowser && !isOwn(window);

  /** The person is asked about each browser once. */
  async function permitBrowser(window: ScreenWindow): Promise<void> {
    if (!isBrowser(window)) return;
    const { pid } = window;
    if (pid === null) throw new Error("This browser does not tell which program it is.");
    const executable = executableOf(pid);
    if (allowed.has(executable)) return;
    const resource = { pid, process_fingerprint: executable === null ? {} : { executable } };
    if (!(await mayUse(resource, await programs())))
      throw new Error(`The person has not allowed you to use ${nameOf(window)}.`);
    allowed.add(executable);
  }

  /** Whoever could press the buttons of Mivo's own windows could say yes in the person's place. */
  async function permit(window: ScreenWindow | undefined): Promise<void> {
    if (!window) return;
    if (isOwn(window)) throw new Error(OWN_WINDOW);
    await permitBrowser(window);
  }

  /**
   * Finds the window that an action would reach. The person may have come to Mivo meanwhile, to say yes to it for
   * example: then the window that the coworker works in comes to the front again.
   */
  async function reach(place: Workplace, isMeant: (window: ScreenWindow) => boolean): Promise<void> {
    const all = await windows.list();
    let reached = all.find(isMeant);
    const before = all.find(({ id }) => id === place.window);
    if (reached && isOwn(reached) && before && (reached.active || isMeant(before))) {
      await permit(before);
      await windows.activate(before.id);
      await wait(RAISED_MS);
      reached = (await windows.list()).find(isMeant);
    }
    await permit(reached);
    if (reached) place.window = reached.id;
  }

  const isAt = (at: Point) => (window: ScreenWindow) => window.visible && covers(window, at);

  return {
    programs,
    async windowOf(id: number, place?: Workplace): Promise<ScreenWindow> {
      const window = (await windows.list()).find((each) => each.id === id);
      if (!window) throw new Error(`There is no window ${id}; list_windows tells which there are.`);
      await permit(window);
      if (place) place.window = id;
      return window;
    },
    reachAt: (at: Point, place: Workplace) => reach(place, isAt(at)),
    reachFront: (place: Workplace) => reach(place, ({ active }) => active),
    permitAt: async (at: Point) => permit((await windows.list()).find(isAt(at))),
    /** A picture of the screen shows the browsers that are there. */
    async permitView(region: Box): Promise<void> {
      for (const window of await windows.list())
        if (window.visible && overlap(window, region)) await permitBrowser(window);
    },
    /** What a page is called can say a lot: a browser's titles show once it is allowed. */
    async list(): Promise<readonly ScreenWindow[]> {
      return (await windows.list()).map((window) => {
        const isHidden = isBrowser(window) && !allowed.has(executableOf(window.pid ?? 0));
        return isHidden ? { ...window, title: nameOf(window) } : window;
      });
    },
    forget: (): void => allowed.clear(),
  };
}

import { setTimeout as sleep } from "node:timers/promises";
import type { HostApp } from "../host";
import { reportMainError } from "../process/errors";
import { waitWithTimeout } from "../process/runner";
import { QUIT_BOUND_MS, QUIT_GRACE_MS } from "../runtime/lifecycle";

const BOUNDS = {
  /** The longest wait for the page, whose window stays open until then. */
  saveMs: 3000,
  /** The longest wait for what is still being written or sent. */
  graceMs: QUIT_GRACE_MS,
  /** Counted from the first sign of a quit. */
  boundMs: QUIT_BOUND_MS,
  /** How long the report about a quit that took too long may hold the process. */
  reportGraceMs: 2000,
};

/** What was still open when quitting took too long. */
export interface QuitDiagnostics {
  readonly windows: string;
  readonly tray: string;
  readonly resources: string;
}

export interface QuitOptions {
  readonly app: Pick<HostApp, "on" | "quit" | "stay" | "exit">;
  /** Has the page save what was typed last, and tells whether all of it is stored; null when there is none. */
  readonly savePage: () => Promise<boolean> | null;
  /** Asks the person whether to go on without what could not be stored. */
  readonly mayLoseWords: () => Promise<boolean>;
  /** What is still to be written or sent at the very end, all at once. */
  readonly lastSteps: readonly (() => Promise<unknown>)[];
  readonly diagnostics: {
    log(line: string): void;
    /** The kinds of the process's active resources, one text each. */
    resources(): readonly string[];
    windows(): number;
    tray(): number;
    report?(details: QuitDiagnostics): Promise<unknown>;
  };
  /** Stops what runs beside the main process. */
  readonly stop: () => Promise<unknown>;
  /** Starts all of that again. */
  readonly resume: () => Promise<unknown>;
}

export interface QuitAfterStop {
  /** Stops everything, then runs `prepare`. When that answers false, the app goes on; else it may quit afterwards. */
  (prepare: () => boolean | Promise<boolean>, quitAfter: boolean, onStay: () => void): void;
  /** The app goes on after all: everything starts again that was stopped. */
  callOff(): void;
  /** Windows that close now may really close. */
  isUnderWay(): boolean;
}

/**
 * Quits in order, but always in time: the page saves, everything is stopped once, the last step waits a moment for
 * what is still being written or sent, and whatever hangs is left behind when the bound is reached.
 */
export function installQuit(options: QuitOptions, bounds = BOUNDS): QuitAfterStop {
  const { app, lastSteps, diagnostics, stop, resume } = options;
  let resuming: Promise<unknown> = Promise.resolve();
  let saving: Promise<boolean> | null | undefined;
  let stopping: Promise<unknown> | undefined;
  let lastWork: "not started" | "running" | "done" = "not started";
  let bound: NodeJS.Timeout | undefined;
  let isAsking = false;

  const log = (line: string) => {
    try {
      diagnostics.log(line);
    } catch {
      // A line that cannot be written must not keep the app.
    }
  };
  /** Whether Mivo may end. A page that does not answer in time keeps nobody. */
  const isFreeToEnd = async (saved: Promise<boolean>): Promise<boolean> => {
    let isStored = true;
    const told = saved.then((isAll) => {
      isStored = isAll;
    });
    await waitWithTimeout(told, bounds.saveMs);
    if (isStored) return true;
    // The person takes the time that they need, also one who quits once more meanwhile.
    clearTimeout(bound);
    bound = undefined;
    isAsking = true;
    return options.mayLoseWords().finally(() => {
      isAsking = false;
    });
  };
  /** Tells whether Mivo may end; null once the page has saved, or the person gives up what it could not. */
  const saveOnce = (): Promise<boolean> | null => {
    if (saving !== undefined) return saving;
    const saved = options.savePage();
    saving =
      saved &&
      isFreeToEnd(saved).then((isFree) => {
        saving = isFree ? null : undefined;
        return isFree;
      });
    return saving;
  };
  const stopOnce = (): Promise<unknown> => {
    stopping ??= resuming
      .then(nextTurn)
      .then(stop)
      .catch((error) => reportMainError(error, { site: "main.quit.stop" }));
    return stopping;
  };

  const armBound = () => {
    if (!isAsking) bound ??= setTimeout(endNow, bounds.boundMs);
  };
  const endNow = async () => {
    const details: QuitDiagnostics = {
      windows: describeOrUnknown(() => String(diagnostics.windows())),
      tray: describeOrUnknown(() => String(diagnostics.tray())),
      resources: describeOrUnknown(() => summarizeResources(diagnostics.resources())),
    };
    const { windows, tray, resources } = details;
    log(
      `quit: bound of ${bounds.boundMs} ms reached, windows ${windows}, tray ${tray}, resources ${resources}`,
    );
    await waitWithTimeout(
      settled([async () => diagnostics.report?.(details), stopOnce]),
      bounds.reportGraceMs,
    );
    app.exit(0);
  };

  const runLastWork = async () => {
    lastWork = "running";
    await waitWithTimeout(settled(lastSteps), bounds.graceMs);
    await stopOnce();
    lastWork = "done";
    await nextTurn();
    app.quit();
  };

  app.on("before-quit", (event) => {
    log("quit: before-quit");
    armBound();
    const saved = saveOnce();
    if (saved) {
      event.preventDefault();
      void saved.then((isFree) => (isFree ? app.quit() : app.stay()));
      return;
    }
    void stopOnce();
  });
  app.on("quit", () => log("quit: quit"));
  app.on("will-quit", (event) => {
    log("quit: will-quit");
    armBound();
    if (lastWork === "done") return;
    event.preventDefault();
    if (lastWork === "not started") void runLastWork();
  });

  const callOff = () => {
    // Once the person quits, nothing starts any more.
    if (!stopping || bound) return;
    saving = undefined;
    stopping = undefined;
    resuming = resume().catch((error) => reportMainError(error, { site: "main.quit.resume" }));
  };
  const stopThen: (...given: Parameters<QuitAfterStop>) => Promise<void> = async (
    prepare,
    quitAfter,
    onStay,
  ) => {
    if ((await saveOnce()) === false) return onStay();
    await stopOnce();
    if (!(await prepare())) callOff();
    else if (quitAfter) app.quit();
  };
  return Object.assign((...given: Parameters<QuitAfterStop>) => void stopThen(...given), {
    callOff,
    // A window that closed sooner would take with it what its page has yet to save.
    isUnderWay: () => bound !== undefined && saving === null,
  });
}

/** After what runs now, the host's own quit signal for example. */
const nextTurn = () => sleep(0);

/** Runs all of them at once and waits for every one, whatever becomes of it. */
const settled = (steps: readonly (() => Promise<unknown>)[]): Promise<unknown> =>
  Promise.allSettled(steps.map(async (step) => step()));

/** "Timeout 2, TTYWrap 1" */
export function summarizeResources(kinds: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const kind of kinds) counts.set(kind, (counts.get(kind) ?? 0) + 1);
  const sorted = [...counts].sort(([a], [b]) => a.localeCompare(b));
  return sorted.map(([kind, count]) => `${kind} ${count}`).join(", ") || "none";
}

function describeOrUnknown(describe: () => string): string {
  try {
    return describe();
  } catch {
    return "unknown";
  }
}

/** Whether Mivo is on its way out: whoever would start something new asks first. */
export interface QuitState {
  isQuitting(): boolean;
  /** Whether Mivo goes on, as soon as that is known: everything also stops for an update, which may come to nothing. */
  goesOn(): Promise<boolean>;
  begin(): void;
  cancel(): void;
  /** Nothing calls it off any more. */
  confirm(): void;
}

export function createQuitState(): QuitState {
  let quitting = false;
  let isSure = false;
  let decide = (_goesOn: boolean) => {};
  let decided = Promise.resolve(true);
  const begin = () => {
    if (quitting) return;
    quitting = true;
    decided = new Promise((resolve) => {
      decide = resolve;
    });
  };
  return {
    isQuitting: () => quitting,
    goesOn: () => decided,
    begin,
    cancel() {
      if (isSure) return;
      quitting = false;
      decide(true);
    },
    confirm() {
      isSure = true;
      begin();
      decide(false);
    },
  };
}

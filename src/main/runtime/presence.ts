/*
 * Turns the state of the window, lock, sleep and idleness into numbered presence messages. Window
 * and power events lead to a refresh, which samples the state, compares it with what was last told
 * and publishes if that differs. While an owner is selected and the window is in front, a timer
 * samples again every ten seconds. That repeats the message for an active person and also notices
 * idleness, which sends no event here.
 */
import { randomUUID } from "node:crypto";
import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import type { Schedule } from "@mivo/shared/values/schedule";
import type { HostPower, HostWindow } from "../host";
import { createPresencePublisher, type Presence } from "./presence-publisher";

// Tells the Runtime whether the person is at this computer, so that it knows where to tell them something.

export const PRESENCE_REPEAT_MS = 10_000;
export const PRESENCE_IDLE_SECONDS = 300;

type Owner = NonNullable<Presence["owner"]>;

type Sample = "background" | "inactive" | "foreground";

/**
 * Unreferenced, so that a waiting repeat does not keep the process alive.
 */
const inBackground: Schedule = (run, ms) => {
  const timer = setTimeout(run, ms);
  timer.unref();
  return () => clearTimeout(timer);
};

interface PresenceState {
  select(account: Owner | null): void;
  refresh(): void;
  close(): void;
}

/** Decides when there is something to tell: at each change, and again and again while the person is in front. */
export function createPresenceState({
  sample,
  publish,
  schedule = inBackground,
}: {
  readonly sample: () => Sample;
  readonly publish: (presence: Presence) => void;
  readonly schedule?: Schedule;
}): PresenceState {
  const epoch = randomUUID();
  let sequence = 0;
  let owner: Owner | null = null;
  // Whom the last message put in front, or null if it put nobody there.
  let published: Owner | null = null;
  let cancelRepeat: (() => void) | undefined;
  let isClosed = false;

  const decide = (isRepeat: boolean) => {
    if (isClosed) return;
    const state = owner ? sample() : "background";
    if (state === "background") {
      cancelRepeat?.();
      cancelRepeat = undefined;
    } else {
      // A timer that already runs is kept, so frequent refreshes don't push the repeat back. It
      // runs while inactive too, which is how a return from idleness is noticed.
      cancelRepeat ??= schedule(() => {
        cancelRepeat = undefined;
        decide(true);
      }, PRESENCE_REPEAT_MS);
    }
    const inFront = state === "foreground" ? owner : null;
    // An unchanged state is told again only by the timer, and only with someone in front.
    if (isSameOwner(inFront, published) && !(isRepeat && inFront)) return;
    published = inFront;
    sequence += 1;
    publish({ epoch, sequence, owner, foreground: inFront !== null });
  };

  return {
    select(account) {
      // Takes just the two ids, so that other fields of the account, such as an email address,
      // stay out of the message.
      owner = account && { organization_id: account.organization_id, user_id: account.user_id };
      decide(false);
    },
    refresh: () => decide(false),
    close() {
      owner = null;
      // Has to come before the flag, since a closed state decides nothing. It also cancels the
      // timer.
      decide(false);
      isClosed = true;
    },
  };
}

const isSameOwner = (a: Owner | null, b: Owner | null): boolean =>
  a?.organization_id === b?.organization_id && a?.user_id === b?.user_id;

interface PresenceWatch {
  select(account: Owner | null): void;
  /** Begins to tell whether the person is in front, by the main window. */
  watch(window: HostWindow, power: HostPower): void;
}

export function watchDesktopPresence(connection: () => Promise<ConnectionResult>): PresenceWatch {
  let window: HostWindow | undefined;
  let power: HostPower | undefined;
  let isSuspended = false;
  let isLocked = false;

  const isInFront = () => window?.isVisible() === true && window.isFocused() && !window.isMinimized();
  const sample = (): Sample => {
    if (isSuspended || isLocked || !isInFront()) return "background";
    // Without a power monitor the answer is undefined, which counts as inactive.
    return power?.idleState(PRESENCE_IDLE_SECONDS) === "active" ? "foreground" : "inactive";
  };
  const publish = createPresencePublisher(connection);
  const state = createPresenceState({ sample, publish: (presence) => void publish(presence) });

  return {
    select: state.select,
    watch(mainWindow, powerMonitor) {
      window = mainWindow;
      power = powerMonitor;
      for (const event of ["focus", "blur", "show", "hide", "minimize", "restore"] as const)
        mainWindow.on(event, state.refresh);
      // Closing is final: later events, and accounts selected afterwards, are ignored.
      mainWindow.on("closed", () => {
        window = undefined;
        state.close();
      });
      // The flag has to change before the refresh, which samples at once.
      const follow = (change: () => void) => () => {
        change();
        state.refresh();
      };
      powerMonitor.on(
        "suspend",
        follow(() => (isSuspended = true)),
      );
      powerMonitor.on(
        "resume",
        follow(() => (isSuspended = false)),
      );
      powerMonitor.on(
        "lock-screen",
        follow(() => (isLocked = true)),
      );
      powerMonitor.on(
        "unlock-screen",
        follow(() => (isLocked = false)),
      );
      // The window may be in front already, and then no event would say so.
      state.refresh();
    },
  };
}

/*
 * Reads the macOS permissions, lets the person ask for each, and moves the first run on. The hook
 * holds the status and the actions, and the components only draw the setup it returns. The actions
 * pass through one runner that lets a single one happen at a time and turns a `false` into a
 * message. The status is read on mount, when the window gets focus, after a request, and
 * repeatedly while a permission given outside the app is awaited.
 */
import type { MacPermissionsStatus } from "@mivo/shared/bridge/computer-use";
import { computerUseRequests } from "@mivo/shared/bridge/requests/computer-use";
import { DEFAULT_FIRST_RUN } from "@mivo/shared/records/first-run";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { MacPermission } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useRef, useState } from "react";
import { askBridge, bridgeOf } from "../device/bridge";
import { changeMacPermissions } from "../device/mac-permissions";
import { useStableCallback } from "../hooks/stable-callback";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { changeRecord, saveRecord } from "../stores/record-write";
import { getFirstRun, getSettings, useFirstRun } from "../stores/records";
import { Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { Icon } from "../ui/icon";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import {
  isGrantedOutside,
  MAC_PERMISSION_ROWS,
  macPermissionOffer,
  macPermissionState,
} from "./mac-permission-rows";
import { advanceFirstRun } from "./steps";

/**
 * Milliseconds between two reads while a permission is awaited.
 */
const WATCH_MS = 1500;

async function readMacPermissions(): Promise<MacPermissionsStatus | null> {
  try {
    const reply = await askBridge(bridgeOf(), computerUseRequests.macPermissions, { action: "status" });
    // A bare boolean carries no status. Throwing inside the `try` sends it down the same path as a
    // failed call: reported, then null.
    if (typeof reply === "boolean") throw new Error("The permissions were not told");
    return reply;
  } catch (error) {
    reportHandledError(error, { site: "mac-permissions.status" });
    return null;
  }
}

/** Notes down that the person was asked, before they are: macOS asks only once. */
async function requestMacPermission(permission: MacPermission): Promise<boolean> {
  // Without a stored record the attempt cannot be noted, and `ask` then stops before macOS is
  // asked.
  if (!getFirstRun()) return false;
  // The set keeps a permission from being listed twice: asking for the microphone again leaves one
  // entry.
  return changeRecord("first_run", LOCAL_RECORD_ID, (firstRun) => ({
    ...firstRun,
    mac_permission_attempts: [...new Set([...(firstRun.mac_permission_attempts ?? []), permission])],
  }));
}

async function enableNotifications(notifications: boolean): Promise<boolean> {
  const settings = getSettings();
  // Nothing to change counts as success, so no write is made and going on is not held up.
  if (settings.notifications === notifications) return true;
  return saveRecord("settings", LOCAL_RECORD_ID, { ...settings, notifications }, settings);
}

/**
 * Names the action under way, so that only the button it belongs to shows as busy while the others
 * are disabled.
 */
type Busy = MacPermission | "continue" | "restart";

export interface MacPermissionsSetup {
  /** Undefined while it is being read, null where it cannot be. */
  readonly status: MacPermissionsStatus | null | undefined;
  readonly busy: Busy | null;
  readonly failure: MessageKey | null;
  /**
   * False also while the status is being read or could not be read.
   */
  readonly restartNeeded: boolean;
  readonly hasAttempted: (permission: MacPermission) => boolean;
  /**
   * With `openSettings` it opens the system settings for the permission instead of asking, and
   * notes no attempt.
   */
  readonly request: (permission: MacPermission, openSettings?: boolean) => void;
  readonly goOn: () => void;
  readonly restart: () => void;
}

export function useMacPermissionsStep(): MacPermissionsSetup {
  const { mac_permission_attempts = [], mac_notifications_requested } = useFirstRun();
  const [status, setStatus] = useState<MacPermissionsStatus | null>();
  const [busy, setBusy] = useState<Busy | null>(null);
  const [failure, setFailure] = useState<MessageKey | null>(null);
  // The permission last asked for that is given outside the app, or null.
  const [watched, setWatched] = useState<MacPermission | null>(null);
  const isBusy = useRef(false);
  // Numbers the reads so that only the latest may set the status. If read 1 is slow and read 2
  // starts meanwhile, read 1 comes back with 1 against 2 and is dropped, so an old answer cannot
  // cover a newer one.
  const reads = useRef(0);

  const read = useStableCallback(async () => {
    reads.current += 1;
    const mine = reads.current;
    const next = await readMacPermissions();
    if (mine === reads.current) setStatus(next);
  });
  useEffect(() => {
    const look = () => void read();
    look();
    // The person may have changed a permission in the system settings, so coming back to the
    // window reads again.
    window.addEventListener("focus", look);
    return () => {
      window.removeEventListener("focus", look);
      // Makes a read still under way outdated, so it sets no status after unmounting.
      reads.current += 1;
    };
  }, [read]);
  // Worked out from the status, so watching ends by itself: once the permission reads as granted,
  // the state is no longer `missing` and the effect clears the timer.
  const isWatching = watched !== null && macPermissionState(watched, status) === "missing";
  useEffect(() => {
    if (!isWatching) return;
    const timer = setInterval(read, WATCH_MS);
    return () => clearInterval(timer);
  }, [isWatching, read]);

  // A second action is ignored while one runs, not queued. The ref does the guarding, because
  // `busy` only changes with the next render; `busy` is there for the buttons. The message of the
  // previous action is cleared first.
  async function run(kind: Busy, action: () => Promise<boolean>) {
    if (isBusy.current) return;
    isBusy.current = true;
    setBusy(kind);
    setFailure(null);
    if (!(await action()))
      setFailure(
        kind === "continue" ? "firstRun.permissions.saveFailed" : "firstRun.permissions.actionFailed",
      );
    isBusy.current = false;
    setBusy(null);
  }

  // The order matters: the attempt is stored, then macOS is asked, then the status is read again.
  // The read is awaited, so the row stays busy until the new status has been dealt with.
  async function ask(permission: MacPermission): Promise<boolean> {
    if (!(await requestMacPermission(permission))) return false;
    const isDone = await changeMacPermissions({ action: "request", permission });
    // Replaces whatever was watched before. A successful request for `accessibility` is watched;
    // one for `microphone` or a failed one sets null.
    setWatched(isDone && isGrantedOutside(permission) ? permission : null);
    await read();
    return isDone;
  }

  async function goOn(): Promise<boolean> {
    // The app's own setting follows the permission: `granted` turns notifications on, while
    // `denied` and `not-determined` turn them off. If that cannot be saved, the step is not left
    // and the failure is shown.
    const notifications = macPermissionState("notifications", status);
    // What could not be read says nothing of what the person wants.
    const isKnown = notifications !== "checking" && notifications !== "unavailable";
    if (isKnown && !(await enableNotifications(notifications === "granted"))) return false;
    // Nobody is kept from Mivo by a permission that they can give later.
    await changeMacPermissions({ action: "review" });
    return advanceFirstRun(getFirstRun() ?? DEFAULT_FIRST_RUN, undefined, true);
  }

  return {
    status,
    busy,
    failure,
    restartNeeded: status?.computer?.restart === true,
    // Notifications have a second field that also counts as having been asked.
    hasAttempted: (permission) =>
      mac_permission_attempts.includes(permission) ||
      (permission === "notifications" && mac_notifications_requested === true),
    request: (permission, openSettings = false) =>
      void run(permission, () =>
        openSettings ? changeMacPermissions({ action: "settings", permission }) : ask(permission),
      ),
    goOn: () => void run("continue", goOn),
    restart: () => void run("restart", () => changeMacPermissions({ action: "restart" })),
  };
}

/** What macOS asks for, each with what it is good for. */
export function MacPermissionsStep() {
  // Only this wrapper uses the hook. `MacPermissions` takes the setup as a prop, so it can be
  // drawn with any setup.
  return <MacPermissions setup={useMacPermissionsStep()} />;
}

interface WithSetup {
  readonly setup: MacPermissionsSetup;
}

export function MacPermissions({ setup }: WithSetup) {
  const { text } = useI18n();
  // While `continue` runs, its own button is marked busy but not disabled, and it keeps the focus.
  // During another action it is disabled. When a restart is due, the restart button becomes the
  // primary one and this one steps back.
  const { busy, failure, restartNeeded } = setup;
  return (
    <main className="flex flex-col gap-space-20">
      <header className="flex flex-col gap-space-8">
        <h1 className="text-balance font-strong text-display">{text("firstRun.permissions.title")}</h1>
        <p className="text-pretty text-secondary">{text("firstRun.permissions.body")}</p>
      </header>
      <ul className={`${LIST_CARD_CLASSES} flex flex-col`}>
        {MAC_PERMISSION_ROWS.map((row) => (
          <MacPermissionRow key={row.permission} row={row} setup={setup} />
        ))}
      </ul>
      {restartNeeded && (
        <div role="status" className="flex flex-wrap items-center justify-between gap-space-12">
          <p className="min-w-0 flex-1 basis-aside text-pretty">{text("firstRun.permissions.restart")}</p>
          <Button
            variant="primary"
            size="sm"
            track="chat.computerUseRestart.restart"
            disabled={busy !== null}
            busy={busy === "restart"}
            onClick={setup.restart}
          >
            {text("chat.computerUseRestart.restart")}
          </Button>
        </div>
      )}
      {failure && <AlertLine>{text(failure)}</AlertLine>}
      <footer className="sticky bottom-0 -mt-space-8 flex flex-wrap items-center justify-between gap-x-space-24 gap-y-space-12 bg-canvas py-space-12">
        <p className="flex min-w-0 flex-1 basis-aside gap-space-8 text-pretty text-secondary text-small">
          <Icon name="info" className="mt-space-2 shrink-0" />
          {text("firstRun.permissions.later")}
        </p>
        <Button
          variant={restartNeeded ? "secondary" : "primary"}
          size="lg"
          track="common.continue"
          disabled={busy !== null && busy !== "continue"}
          busy={busy === "continue"}
          keepFocusWhileBusy
          onClick={setup.goOn}
        >
          {text("common.continue")}
        </Button>
      </footer>
    </main>
  );
}

interface MacPermissionRowProps extends WithSetup {
  readonly row: (typeof MAC_PERMISSION_ROWS)[number];
}

/**
 * Keeps no state: the row follows the status and the stored attempts on each render. With screen
 * recording reported as `false` after an attempt, the state is `missing`, so it shows "try again"
 * and a quieter settings button beside it.
 */
function MacPermissionRow({ row, setup }: MacPermissionRowProps) {
  const { text } = useI18n();
  const { permission } = row;
  const { busy } = setup;
  const state = macPermissionState(permission, setup.status);
  const offer = macPermissionOffer(state, setup.hasAttempted(permission));
  return (
    <li className="flex items-center gap-space-12 p-space-14 phone:items-start">
      <span className="flex size-control shrink-0 items-center justify-center rounded-md bg-raised text-secondary">
        <Icon name={row.icon} />
      </span>
      <div className="flex min-w-0 flex-1 flex-wrap items-center justify-between gap-x-space-12 gap-y-space-8">
        <div className="flex min-w-0 flex-1 basis-card-min flex-col gap-space-2">
          <p className="font-semibold">{text(row.label)}</p>
          <p className="text-pretty text-secondary text-small">{text(row.detail)}</p>
        </div>
        <div className="flex flex-wrap items-center gap-space-8">
          <p
            role="status"
            className={`flex items-center gap-space-6 text-small ${state === "granted" ? "text-success" : "text-secondary"}`}
          >
            {offer.icon && <Icon name={offer.icon} size={14} />}
            {text(offer.label)}
          </p>
          {offer.request && (
            <Button
              variant="secondary"
              size="sm"
              track={offer.request}
              disabled={busy !== null}
              busy={busy === permission}
              onClick={() => setup.request(permission)}
            >
              {text(offer.request)}
            </Button>
          )}
          {offer.showsSettings && (
            <Button
              variant={offer.request ? "ghost" : "secondary"}
              size="sm"
              track="firstRun.permissions.openSettings"
              disabled={busy !== null}
              onClick={() => setup.request(permission, true)}
            >
              {text("firstRun.permissions.openSettings")}
            </Button>
          )}
        </div>
      </div>
    </li>
  );
}

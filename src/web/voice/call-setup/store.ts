import type { PhoneCallSetupStatus } from "@mivo/shared/phone/protocol";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import type { VoiceLocale } from "@mivo/shared/voice/contract";
import { isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { pushToast } from "../../ui/toasts";

// What a call lacks is downloaded in one go, on this computer or, for a phone, on the person's own. Whoever closes the
// dialog meanwhile hears when calls are ready.

export type CallSetupStatus = PhoneCallSetupStatus;

/** Why a phone cannot call at all. */
export type CallSetupRefusal = "update" | "forbidden";

/** The computer on which the downloads are made. */
export interface CallSetupPort {
  readonly check: () => Promise<CallSetupStatus | CallSetupRefusal | "offline">;
  readonly subscribe: (listener: () => void) => () => void;
  /** Downloads no more than the person was shown. */
  readonly download: (shown: CallSetupStatus) => Promise<void>;
  /** Stops the downloads that were started here. */
  readonly cancel: () => Promise<void>;
}

export interface CallSetupOptions {
  readonly chat: string;
  /** The coworker's name. */
  readonly agent: string;
  /** In which language the coworker answers. */
  readonly reply: VoiceLocale;
  /** The voice that answers. */
  readonly selection: string;
  readonly phone: boolean;
  readonly port: CallSetupPort;
  readonly start: () => void;
  /** The same, some time after the dialog was closed. */
  readonly callFromToast: () => void;
  readonly unavailable?: (reason: CallSetupRefusal) => void;
}

export interface CallSetup extends CallSetupOptions {
  /** null before the first answer. */
  readonly status: CallSetupStatus | "offline" | null;
  /** A download is being asked for. */
  readonly busy: boolean;
  readonly canCancel: boolean;
  readonly failed: boolean;
  readonly retry: () => void;
  readonly close: () => void;
  readonly download: (shown: CallSetupStatus) => void;
  readonly cancel: () => void;
}

const shownSetup = createExternalStore<CallSetup | null>(null);
export const subscribeCallSetup = shownSetup.subscribe;
export const callSetupSnapshot = shownSetup.getSnapshot;

/** Those that are shown, and those whose downloads go on. */
const live = new Map<string, (options: CallSetupOptions) => void>();
const keyOf = ({ phone, chat, selection }: CallSetupOptions) => JSON.stringify([phone, chat, selection]);

const tell = (message: string, cause: unknown, site: string) =>
  reportHandledError(new Error(message, { cause }), { site });

const isReady = ({ dictation, voice }: CallSetupStatus) =>
  dictation.phase === "ready" && voice.phase === "ready";
const isDownloading = ({ dictation, voice }: CallSetupStatus) =>
  isModelDownloadBusy(dictation) || isModelDownloadBusy(voice);

/** Starts the call as soon as nothing is missing, and asks the person about what is. */
export function openCallSetup(options: CallSetupOptions): void {
  const open = shownSetup.getSnapshot();
  if (open?.chat === options.chat && open.selection === options.selection) return;
  open?.close();
  const resume = live.get(keyOf(options));
  if (resume) resume(options);
  else startSetup(options);
}

/** For a chat that goes away. */
export function closeCallSetup(chat: string): void {
  const open = shownSetup.getSnapshot();
  if (open?.chat === chat) open.close();
}

function startSetup(options: CallSetupOptions): void {
  const { port } = options;
  const key = keyOf(options);
  let isShown = true;
  let hasEnded = false;
  /** Closing the dialog does not end it. */
  let keepsGoing = false;
  let isChecking = false;
  let isCheckWanted = false;
  let asking: Promise<void> | null = null;

  let setup: CallSetup = {
    ...options,
    status: null,
    busy: false,
    canCancel: false,
    failed: false,
    retry: check,
    close,
    download,
    cancel,
  };

  function publish(changes: Partial<CallSetup> = {}): void {
    setup = { ...setup, ...changes };
    if (isShown && !hasEnded) shownSetup.set(setup);
  }

  function end(): void {
    if (hasEnded) return;
    hasEnded = true;
    live.delete(key);
    stopListening();
    if (isShown) shownSetup.set(null);
  }

  function close(): void {
    if (!isShown) return;
    isShown = false;
    shownSetup.set(null);
    if (!keepsGoing) end();
  }

  function finish(): void {
    const { agent, start, callFromToast } = setup;
    end();
    if (isShown) start();
    else
      pushToast({
        tone: "success",
        title: { key: "call.setup.ready" },
        action: { label: "brainstorm.voice.turnOn", values: { agent }, onClick: callFromToast },
      });
  }

  function apply(status: Awaited<ReturnType<CallSetupPort["check"]>>): void {
    if (status === "update" || status === "forbidden") {
      end();
      if (isShown) setup.unavailable?.(status);
    } else if (status === "offline") {
      publish({ status });
      if (!isShown) end();
    } else if (isReady(status) && !asking) finish();
    else {
      keepsGoing = asking !== null || isDownloading(status);
      publish({ status, ...(setup.status === null && { failed: false }) });
      if (!isShown && !keepsGoing) end();
    }
  }

  function check(): void {
    isCheckWanted = true;
    if (!isChecking) void checkWhileWanted();
  }

  async function checkWhileWanted(): Promise<void> {
    isChecking = true;
    while (isCheckWanted && !hasEnded) {
      isCheckWanted = false;
      try {
        const status = await port.check();
        // What changed meanwhile is asked for again.
        if (!hasEnded && !isCheckWanted) apply(status);
      } catch (cause) {
        tell("Call setup could not be checked", cause, "voice.call-setup");
        publish({ failed: true });
        if (!isShown) end();
      }
    }
    isChecking = false;
  }

  function download(shown: CallSetupStatus): void {
    if (asking) return;
    keepsGoing = true;
    asking = port
      .download(shown)
      .catch((cause) => {
        tell("Call setup could not download", cause, "voice.call-setup-download");
        publish({ failed: true });
      })
      .then(() => {
        asking = null;
        publish({ busy: false });
        check();
      });
    publish({ busy: true, failed: false, canCancel: true });
  }

  async function cancel(): Promise<void> {
    end();
    try {
      await asking;
      await port.cancel();
    } catch (cause) {
      tell("Call setup could not cancel", cause, "voice.call-setup-cancel");
    }
  }

  const stopListening = port.subscribe(check);
  live.set(key, (resumed) => {
    isShown = true;
    publish({ ...resumed, port });
    check();
  });
  publish();
  check();
}

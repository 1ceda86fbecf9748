/*
 * Connects the pages with local dictation in two independent parts. One serves the state of the
 * model and its download, pushing changes to the pages as they come; the other passes recorded
 * sound to speech sessions, one for writing down and an optional one for voice activity. Before a
 * model is downloaded or removed, the first part calls back to its caller so that running
 * recordings end first.
 */
import { dictationPushes, dictationRequests } from "@mivo/shared/bridge/requests/dictation";
import type {
  DictationSpeechRequest,
  DictationStatus,
  DictationVadRequest,
} from "@mivo/shared/dictation/contract";
import { pushTo, registerChannel } from "../app/request-channel";
import type { HostChannels, HostWindows } from "../host";
import type { ModelStatusStore } from "./model-store";
import { createSenderSpeechSessions } from "./sender-sessions";
import { refuse, type SessionRequest, type SpeechSession } from "./speech-session";

type Report = (error: unknown) => void;

interface StoreOptions {
  /**
   * Still a promise, so the channel can be registered before the store is open; each request waits
   * for it.
   */
  readonly store: Promise<ModelStatusStore>;
  readonly notify: (status: DictationStatus) => void;
  readonly report: Report;
  readonly channels: HostChannels;
  readonly isQuitting: () => boolean;
  /** Ends the recordings that use the model. */
  readonly beforeModelChange: () => void;
}

/** A step of a download that can be seen in a progress bar. */
const VISIBLE_STEP = 1 / 500;

/** Serves the page's requests for the model, and tells it of every change. */
export function serveDictationStore(options: StoreOptions) {
  const { store, notify, report, channels, isQuitting, beforeModelChange } = options;
  // The last status that was sent, not the last one seen, so small steps add up. With a size of
  // 500 MB the step is 1 MB: at 0.4 and 0.8 MB nothing is sent, at 1.2 MB it is. A change of phase
  // goes out at any size, as does the first status.
  let told: DictationStatus | undefined;

  // A store that fails to open is passed over only here. Requests wait for the same promise and
  // fail by themselves.
  store.then(
    (opened) =>
      opened.subscribe(() => {
        const status = opened.snapshot();
        const isSmall =
          told?.phase === status.phase &&
          Math.abs(status.downloaded - told.downloaded) < status.size * VISIBLE_STEP;
        if (isSmall || isQuitting()) return;
        told = status;
        notify(status);
      }),
    () => {},
  );

  // Handles its own failure, because the channel starts it without waiting and nobody there would
  // catch a rejection.
  async function download(opened: ModelStatusStore): Promise<void> {
    try {
      beforeModelChange();
      await opened.download();
    } catch (cause) {
      report(new Error("Dictation download failed", { cause }));
    }
  }

  registerChannel(channels, dictationRequests.dictation, {
    async handle({ action }) {
      const opened = await store;
      // Asked after the wait, since quitting may have begun while the store was opening.
      if (isQuitting()) throw new Error("Dictation store is stopping");
      // Not awaited: the page gets its reply at once and follows the progress through the pushed
      // status.
      if (action === "download") void download(opened);
      else if (action !== "status")
        try {
          // Of the actions handled here, only removal ends the recordings. The action's name is
          // also the name of the store's method.
          if (action === "remove") beforeModelChange();
          await opened[action]();
        } catch (cause) {
          const error = new Error(`Dictation ${action} failed`, { cause });
          report(error);
          // Thrown again after the report, so that the page's request fails as well and no
          // snapshot is returned as if it had worked.
          throw error;
        }
      return opened.snapshot();
    },
  });

  return {
    status: async () => (await store).snapshot(),
    /** Downloads for a caller who agreed to no more than so many bytes; null when that is not to be done. */
    async beginSetup(byteLimit: number, isWanted: () => boolean) {
      const opened = await store;
      const { phase, size } = opened.snapshot();
      const isNeeded = phase === "none" || phase === "failed";
      // The wish is checked after the store has opened, as the caller may have changed its mind by
      // then. A model of 600 bytes under a limit of 500 gives null, and so does one that is ready
      // or under way. The promise sits inside an object because an async function that returned it
      // bare would wait for the whole download.
      return isWanted() && size <= byteLimit && isNeeded ? { pending: download(opened) } : null;
    },
    async cancelSetup(isWanted: () => boolean) {
      const opened = await store;
      if (isWanted()) await opened.cancel();
    },
  };
}

/** Scoring frames and writing down speech run the same way. */
export function sessionRequestOf(sent: DictationSpeechRequest | DictationVadRequest): SessionRequest {
  switch (sent.action) {
    case "vad-begin":
      return { action: "begin", sessionId: sent.sessionId };
    case "vad-frame":
      // The action comes after the spread so that it replaces "vad-frame"; the rest of the frame
      // goes through unchanged.
      return { ...sent, action: "feed" };
    case "vad-end":
      return { action: "cancel", sessionId: sent.sessionId };
    default:
      return sent;
  }
}

export const isVadRequest = (
  sent: DictationSpeechRequest | DictationVadRequest,
): sent is DictationVadRequest => sent.action.startsWith("vad-");

/** Serves recordings of the pages; the function returned ends them all. */
export function registerDictationSpeechIpc(
  channels: HostChannels,
  transcription: SpeechSession,
  report: Report,
  vad?: SpeechSession,
): () => void {
  const speech = createSenderSpeechSessions(transcription, report, true);
  const activity = vad && createSenderSpeechSessions(vad, report, false);
  registerChannel(channels, dictationRequests.dictationSpeech, {
    async handle(sent, { page }) {
      const gate = isVadRequest(sent) ? activity : speech;
      // Without a session for voice activity, its requests are answered as unavailable and do not
      // fall through to transcription.
      return gate ? gate.request(page, sessionRequestOf(sent)) : refuse("unavailable");
    },
  });
  return () => {
    speech.cancel(true);
    activity?.cancel(true);
  };
}

export const notifyPages = (windows: HostWindows) => (status: DictationStatus) => {
  for (const { page } of windows.all()) pushTo(page, dictationPushes.onDictation, status);
};

/*
 * Puts local dictation together: two model stores, one speech session over each, and the channels
 * through which pages reach them. Pages see the two stores combined as one, while each session
 * depends on its own model alone. Calls use the same sessions directly, without the pages'
 * channel. One reset ties the parts together, ending recordings before a model changes and when
 * dictation stops.
 */
import { join } from "node:path";
import type {
  DictationSpeechReply,
  DictationSpeechRequest,
  DictationStatus,
  DictationVadRequest,
} from "@mivo/shared/dictation/contract";
import type { PinnedFetch } from "../files/pinned-download";
import type { HostChannels } from "../host";
import { isVadRequest, registerDictationSpeechIpc, serveDictationStore, sessionRequestOf } from "./channels";
import {
  combineDictationStores,
  createDictationModelStore,
  type DictationModelStore,
  type ModelStatusStore,
  VAD_MODEL,
} from "./model-store";
import { createSpeechSession } from "./speech-session";
import type { SpeechEngine } from "./utility-engine";

interface DictationOptions {
  readonly isQuitting: () => boolean;
  readonly userData: string;
  readonly transcription: SpeechEngine;
  readonly voiceActivity: SpeechEngine;
  readonly permission: () => Promise<boolean>;
  readonly channels: HostChannels;
  readonly fetch: PinnedFetch;
  readonly notify: (status: DictationStatus) => void;
  readonly report: (error: unknown) => void;
}

export type Dictation = ReturnType<typeof createDictation>;

/** Local dictation: both models, the recordings that use them, and what calls need of it. */
export function createDictation(options: DictationOptions) {
  const { userData, permission, channels, fetch, notify, report, isQuitting } = options;
  const directory = join(userData, "dictation");
  const shared = { fetch, report };
  const transcriptionStore = createDictationModelStore({ directory, ...shared });
  // The second model gets its own folder inside the first one's.
  const vadStore = createDictationModelStore({
    directory: join(directory, "vad"),
    model: VAD_MODEL,
    ...shared,
  });
  // Settles only when both stores are open, and fails if either does.
  const store = Promise.all([transcriptionStore, vadStore]).then(([first, second]) =>
    combineDictationStores(first, second),
  );

  // The model is looked up at the time of use, so a session can be made before its store has
  // opened and notices a later download or removal.
  const sessionOver = (engine: SpeechEngine, model: Promise<DictationModelStore>, vad: boolean) =>
    createSpeechSession({
      engine,
      isQuitting,
      permission,
      report,
      vad,
      modelAvailable: async () => (await model).snapshot().phase === "ready",
      modelPath: async () => (await model).installedPath(),
    });
  const transcription = sessionOver(options.transcription, transcriptionStore, false);
  const vad = sessionOver(options.voiceActivity, vadStore, true);
  const endRecordings = registerDictationSpeechIpc(channels, transcription, report, vad);

  // Ending the pages' recordings is not enough, since calls use the sessions without going through
  // the pages' channel. Resetting both sessions reaches those too.
  const reset = () => {
    endRecordings();
    transcription.reset();
    vad.reset();
  };
  const served = serveDictationStore({
    store,
    notify,
    report,
    channels,
    isQuitting,
    beforeModelChange: reset,
  });
  // Kept beside the promise so that phoneReady can answer without waiting. Until the stores are
  // open it is undefined, and the answer is false.
  let models: ModelStatusStore | undefined;
  void store.then((opened) => {
    models = opened;
  });

  // The stores may open after the caller has already stopped watching. The flag then prevents a
  // subscription that nobody could end; once subscribed, the returned function ends it through
  // stop.
  function watchPhoneReady(listener: () => void): () => void {
    let stop = () => {};
    let isWatched = true;
    void store.then((opened) => {
      if (!isWatched) return;
      stop = opened.subscribe(listener);
      // What was asked before is answered by now.
      listener();
    });
    return () => {
      isWatched = false;
      stop();
    };
  }

  return {
    setup: { status: served.status, begin: served.beginSetup, cancel: served.cancelSetup },
    // Looks at the combined status, not at that of one model.
    phoneReady: () => models?.snapshot().phase === "ready",
    watchPhoneReady,
    /** For sound that comes over a call: it shares the one recording with the pages. */
    phoneSpeech(
      sent: DictationSpeechRequest | DictationVadRequest,
      onReset?: (sessionId: string) => void,
    ): Promise<DictationSpeechReply> {
      const session = isVadRequest(sent) ? vad : transcription;
      // The permission check is left out for sound from a call. The onReset key is added only if
      // there is a listener.
      return session.request(sessionRequestOf(sent), { skipPermission: true, ...(onReset && { onReset }) });
    },
    async stop(): Promise<void> {
      // Recordings end first and without a wait; the download is cancelled after that, once the
      // stores have opened.
      reset();
      await (await store).cancel();
    },
  };
}

/*
 * Keeps the page's copy of the voice status in a store, together with the open dialog and the
 * person's preferences, and turns what the person does into requests to the main process. Statuses
 * come in as answers and as pushes, and both pass through one function that also notices when a
 * download has arrived. Requests and pushes can overtake one another, so a counter decides whether
 * an answer still holds. Dialog actions need a connection first and run one at a time. A React
 * hook shares one set of controls per bridge and gives components the current state.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import {
  type VoiceDownloadReply,
  VoiceDownloadReplySchema,
  type VoiceId,
  type VoiceLocale,
  type VoicePlan,
  VoicePlanSchema,
  VoiceReplySchema,
  type VoiceRequest,
  type VoiceSpeed,
  type VoiceStatus,
  VoiceStatusSchema,
  voiceLocaleOf,
} from "@mivo/shared/voice/contract";
import { isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { useSyncExternalStore } from "react";
import type { z } from "zod";
import { bridgeOf } from "../device/bridge";
import { getTextLocale } from "../i18n/store";
import { useBrainstormEnabled } from "../stores/account";
import { dismissToastsByTitle, pushToast, showErrorToast } from "../ui/toasts";
import { readVoicePreferences, saveVoicePreferences, type VoicePreferences, voicesOf } from "./preferences";

export type VoiceDialog =
  | {
      readonly type: "download";
      readonly voice: VoiceId;
      /** What the person was shown. */
      readonly plan: VoicePlan;
      /** The plan grew: the person decides anew. */
      readonly reconfirm?: true;
    }
  | { readonly type: "remove" };

export interface VoiceModel {
  /** There are voices for this computer. */
  readonly available: boolean;
  /** null until the main process has told it. */
  readonly status: VoiceStatus | null;
  /** The last request for a status or a plan failed. */
  readonly failed: boolean;
  /**
   * True while openDownload waits for a plan or act for its action; neither starts while it is
   * set.
   */
  readonly busy: boolean;
  readonly dialog: VoiceDialog | null;
  readonly preferences: VoicePreferences;
}

/**
 * An unknown status counts as not downloading.
 */
export const isVoiceDownloading = (status: VoiceStatus | null): boolean =>
  status !== null && isModelDownloadBusy(status);

/**
 * The state before the first answer and after disconnecting. It leaves out busy and preferences,
 * so spreading it over the store keeps the person's choices.
 */
const NOTHING_KNOWN = { available: false, status: null, failed: false, dialog: null } as const;

export type VoiceModelControls = ReturnType<typeof createVoiceModelControls>;

/** The page's view of the voices on this computer, which the main process keeps, and the person's choice of them. */
export function createVoiceModelControls(
  request: (request: VoiceRequest) => Promise<unknown>,
  listen: (listener: (pushed: unknown) => void) => () => void,
) {
  const store = createExternalStore<VoiceModel>({
    ...NOTHING_KNOWN,
    busy: false,
    preferences: readVoicePreferences(),
  });
  /** Raised by whatever tells a status, so that an older answer is dropped. */
  let generation = 0;
  // Answers can come after the page has disconnected; this keeps most of them from filling a store
  // that was just reset.
  let isConnected = false;
  // The voice that a call is downloading, whose arrival brings no toast.
  let callVoice: VoiceId | null = null;

  const change = (changes: Partial<VoiceModel>) => store.set({ ...store.getSnapshot(), ...changes });
  const close = () => change({ dialog: null });
  // A reply of the wrong shape rejects just as a failed request does, so callers handle both in
  // one place.
  const ask = async <Reply extends z.ZodType>(reply: Reply, sent: VoiceRequest): Promise<z.output<Reply>> =>
    reply.parse(await request(sent));
  async function askDone(sent: VoiceRequest): Promise<void> {
    if (!(await ask(VoiceReplySchema, sent)).ok) throw new Error("Voice action unavailable");
  }
  const planOf = (voice: VoiceId) => ask(VoicePlanSchema, { action: "plan", voice });

  // The error is reported even after disconnecting, but the store is then left as it was reset.
  function showStatusFailure(cause: unknown): void {
    const error = new Error("Voice settings request failed", { cause });
    reportHandledError(error, { site: "voice.settings-request" });
    if (isConnected) change({ failed: true });
  }

  function apply(status: VoiceStatus): void {
    // Read before the change below, because an arrival shows only in the step from the previous
    // status to this one.
    const { status: previous, dialog } = store.getSnapshot();
    change({ available: status.available, status, failed: false });
    const { voice } = status;
    // Example: Heart downloading, then idle with Heart among the installed voices. A first status
    // that already lists Heart is no arrival, since the previous one is null.
    const hasArrived =
      status.phase === "idle" &&
      voice !== undefined &&
      status.installed.includes(voice) &&
      isVoiceDownloading(previous) &&
      previous?.voice === voice;
    if (hasArrived) {
      // An open dialog for this voice tells the news by closing, so a toast is left for the case
      // where there is none and no call waits for the voice.
      if (dialog?.type === "download" && dialog.voice === voice) close();
      else if (callVoice !== voice) pushToast({ tone: "success", title: { key: "voice.download.ready" } });
    }
    // Has to follow the toast check, which still needs callVoice. A download that failed or was
    // cancelled ends the mark as well.
    if (voice === callVoice && !isVoiceDownloading(status)) callVoice = null;
  }

  async function refresh(): Promise<void> {
    // If a push or a later refresh raises the counter from 4 to 5 while this request waits, its
    // answer belongs to 4 and is dropped.
    generation += 1;
    const own = generation;
    const isCurrent = () => isConnected && generation === own;
    try {
      const { data } = VoiceStatusSchema.safeParse(await request({ action: "status" }));
      if (!isCurrent()) return;
      if (data) apply(data);
      else change(NOTHING_KNOWN);
    } catch (error) {
      if (isCurrent()) showStatusFailure(error);
    }
  }

  async function checkAvailability(): Promise<void> {
    generation += 1;
    const own = generation;
    try {
      const reply = await ask(VoiceReplySchema, { action: "availability" });
      // A status pushed meanwhile has already told the availability, so this answer is not needed
      // then.
      if (!isConnected || generation !== own || !reply.ok) return;
      change({ available: true });
      await refresh();
    } catch (cause) {
      const error = new Error("Voice availability check failed", { cause });
      reportHandledError(error, { site: "voice.availability" });
    }
  }

  // Listens for pushes and starts the first check; the function it returns undoes both.
  function connect(): () => void {
    isConnected = true;
    const stop = listen((pushed) => {
      const { data } = VoiceStatusSchema.safeParse(pushed);
      // Unlike in refresh, a push of the wrong shape changes nothing.
      if (!data) return;
      // A push is newer than any answer still awaited, so those answers must not overwrite it.
      generation += 1;
      apply(data);
    });
    void checkAvailability();
    return () => {
      isConnected = false;
      // Without this, an answer from before could pass as current if the page connects again, as
      // isConnected would be true once more.
      generation += 1;
      stop();
      change({ ...NOTHING_KNOWN, busy: false });
    };
  }

  async function openDownload(voice: VoiceId): Promise<void> {
    const { busy, status } = store.getSnapshot();
    if (!isConnected || busy) return;
    // A running download needs no new plan: its own size is shown. For another voice nothing opens
    // until it has ended.
    if (status && isVoiceDownloading(status)) {
      const plan = { first: false, size: status.size };
      if (status.voice === voice) change({ dialog: { type: "download", voice, plan } });
      return;
    }
    change({ busy: true });
    try {
      const plan = await planOf(voice);
      // A size of 0 means that nothing is left to download, so there is nothing to ask.
      if (isConnected && plan.size > 0) change({ dialog: { type: "download", voice, plan } });
    } catch (error) {
      showStatusFailure(error);
    }
    change({ busy: false });
  }

  /** Shows the plan that grew, or nothing where nothing is left to download. */
  const askAgain = (voice: VoiceId, plan: VoicePlan) =>
    change({ dialog: plan.size === 0 ? null : { type: "download", voice, plan, reconfirm: true } });

  async function download(): Promise<void> {
    const { dialog } = store.getSnapshot();
    if (dialog?.type !== "download") return;
    const { voice } = dialog;
    // Asked again because the plan may have changed since it was shown. Shown 10 and now 20: the
    // person is asked anew. Shown 20 and now 5: the download starts with 5.
    const plan = await planOf(voice);
    if (!isConnected) return;
    if (plan.size > dialog.plan.size || plan.size === 0) return askAgain(voice, plan);
    const reply = await ask(VoiceDownloadReplySchema, { action: "download", voice, size: plan.size });
    // Compared by identity: a dialog that was closed or replaced during the request is another
    // object, and the reply no longer concerns it.
    if (store.getSnapshot().dialog !== dialog) return;
    // Takes the size that was sent and drops reconfirm, so that a later failure of this download
    // is shown as one.
    if (reply.ok) change({ dialog: { type: "download", voice, plan } });
    else if (reply.error === "plan-changed") askAgain(voice, reply.plan);
    else throw new Error("Voice download unavailable");
  }

  /** Gives whether the person is done with the dialog. */
  async function carryOut(action: "download" | "cancel-download" | "remove"): Promise<boolean> {
    if (action === "download") {
      // The dialog stays open, to show the progress or a new question.
      await download();
      return false;
    }
    await askDone({ action });
    // After cancelling, the dialog closes unless the status tells of a failure, which it then
    // shows.
    return action === "remove" || store.getSnapshot().status?.phase !== "failed";
  }

  return {
    store: store as Pick<ExternalStore<VoiceModel>, "getSnapshot" | "subscribe">,
    connect,
    refresh,
    openDownload,
    /** The voice whose download failed, else the one that speaks the page's language. */
    downloadForApp(): Promise<void> {
      const { status, preferences } = store.getSnapshot();
      // A failed status need not name a voice; the choice for the page's language is then used.
      const failed = status?.phase === "failed" ? status.voice : undefined;
      return openDownload(failed ?? preferences.choices[voiceLocaleOf(getTextLocale())]);
    },
    planForCall: planOf,
    /** Gives the new plan where it is not the one that the person agreed to. */
    async downloadForCall(voice: VoiceId, size: number): Promise<VoicePlan | undefined> {
      // Set before the request, so that an arrival pushed before the reply is already known to be
      // the call's.
      callVoice = voice;
      try {
        const reply: VoiceDownloadReply = await ask(VoiceDownloadReplySchema, {
          action: "download",
          voice,
          size,
        });
        if (reply.ok) return undefined;
        if (reply.error === "plan-changed") return reply.plan;
        throw new Error("Voice download unavailable");
      } finally {
        const { status } = store.getSnapshot();
        // Kept if the status shows this voice downloading, and then apply clears it at the end. A
        // refused or failed request clears it here.
        if (!isVoiceDownloading(status) || status?.voice !== voice) callVoice = null;
      }
    },
    openRemove: () => change({ dialog: { type: "remove" } }),
    close,
    async act(action: "download" | "cancel-download" | "remove"): Promise<void> {
      // A second click while an action runs is ignored.
      if (!isConnected || store.getSnapshot().busy) return;
      change({ busy: true });
      let isDone = false;
      try {
        isDone = await carryOut(action);
        // An earlier message about a failed removal no longer holds after an action that worked.
        dismissToastsByTitle("voice.remove.failed");
      } catch (cause) {
        const error = new Error("Voice setup action failed", { cause });
        reportHandledError(error, { site: "voice.settings-action" });
        // A failed removal closes its dialog and is told by a toast, while the other actions set
        // failed, which the download dialog shows.
        if (isConnected && action === "remove") {
          isDone = true;
          showErrorToast({ key: "voice.remove.failed" });
        } else if (isConnected) change({ failed: true });
      }
      // At once, so that the button that opened the dialog can take the focus back.
      change({ busy: false, ...(isDone && { dialog: null }) });
    },
    pick(locale: VoiceLocale, chosen: string): void {
      const { preferences, status } = store.getSnapshot();
      // Turns free text into a voice of this language; anything else is ignored.
      const voice = voicesOf(locale).find((known) => known === chosen);
      if (!voice) return;
      const next = { ...preferences, choices: { ...preferences.choices, [locale]: voice } };
      // Changed in the page first, so the choice holds there even if it cannot be stored.
      change({ preferences: next });
      saveVoicePreferences(next);
      const { installed = [] } = status ?? {};
      // With Puck installed, picking Heart offers its download. With nothing installed, picking
      // just records the choice.
      if (installed.length > 0 && !installed.includes(voice)) void openDownload(voice);
    },
    speed(speed: VoiceSpeed): void {
      const next = { ...store.getSnapshot().preferences, speed };
      change({ preferences: next });
      saveVoicePreferences(next);
    },
  };
}

/**
 * Components that ask for the same bridge share one store and one connection state. The weak key
 * lets the controls go together with their bridge.
 */
const controlsOf = new WeakMap<MivoBridge, VoiceModelControls>();

/** The one set of controls for the desktop that the page runs on; null elsewhere. */
function voiceModelControls(): VoiceModelControls | null {
  const bridge = bridgeOf();
  if (!bridge?.features.localHost || !bridge.voice || !bridge.onVoice) return null;
  const known = controlsOf.get(bridge);
  if (known) return known;
  const controls = createVoiceModelControls(bridge.voice, bridge.onVoice);
  controlsOf.set(bridge, controls);
  return controls;
}

/**
 * Kept outside the hook because React subscribes anew whenever it is given another function.
 */
const subscribeToNothing = () => () => {};

export type VoiceModelWithControls = VoiceModel & { readonly controls: VoiceModelControls };

/** null where the person's account or the page's computer has no voice. */
export function useVoiceModel(enabled = true): VoiceModelWithControls | null {
  const hasVoice = useBrainstormEnabled();
  const controls = enabled && hasVoice ? voiceModelControls() : null;
  // Called even without controls, since hooks must run in the same order at every render.
  const model = useSyncExternalStore(
    controls?.store.subscribe ?? subscribeToNothing,
    controls?.store.getSnapshot ?? (() => null),
  );
  // A new object at every render, so effects should depend on controls, which stays the same for a
  // bridge.
  return controls && model && { ...model, controls };
}

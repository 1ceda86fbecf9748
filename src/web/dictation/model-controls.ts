import type { MivoBridge } from "@mivo/shared/bridge/members";
import { dictationPushes, dictationRequests } from "@mivo/shared/bridge/requests/dictation";
import type { DictationRequest, DictationStatus } from "@mivo/shared/dictation/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import { isModelDownloadBusy } from "@mivo/shared/voice/model-download";
import { useSyncExternalStore } from "react";
import { askBridge, bridgeOf, followBridge } from "../device/bridge";
import { dismissToastsByKey, pushToast, showErrorToast } from "../ui/toasts";

type ModelAction = DictationRequest["action"];

export interface DictationModel {
  /** null until the main process has told it. */
  readonly status: DictationStatus | null;
  readonly dialog: "download" | "remove" | null;
  /** A request runs. */
  readonly busy: boolean;
  /** The status could not be read. */
  readonly failed: boolean;
}

export interface DictationModelControls
  extends Pick<ExternalStore<DictationModel>, "getSnapshot" | "subscribe"> {
  readonly open: (dialog: DictationModel["dialog"]) => void;
  /** For a call that sets itself up, the caller tells the person how it went. */
  readonly execute: (action: ModelAction, origin?: "call") => Promise<void>;
  /** Keeps the status up to date until the returned function is called. */
  readonly connect: () => () => void;
}

const toastKey = (action: ModelAction) => `dictation-model:${action}`;

/** The page's view of the dictation model, which the main process keeps. */
export function createDictationModelControls(
  request: (action: ModelAction) => Promise<DictationStatus>,
  listen: (listener: (status: DictationStatus) => void) => () => void,
): DictationModelControls {
  const store = createExternalStore<DictationModel>({
    status: null,
    dialog: null,
    busy: false,
    failed: false,
  });
  let applied = 0;
  let isForCall = false;

  const change = (changes: Partial<DictationModel>) => store.set({ ...store.getSnapshot(), ...changes });
  const open = (dialog: DictationModel["dialog"]) => change({ dialog });

  function apply(status: DictationStatus): void {
    const before = store.getSnapshot();
    const wasForCall = isForCall;
    applied += 1;
    change({ status, failed: false });
    // A download that was just asked for may not have begun yet.
    const hasEnded = status.phase === "ready" || status.phase === "failed";
    if (!hasEnded || !before.status || !isModelDownloadBusy(before.status)) return;
    isForCall = false;
    if (status.phase === "failed") return;
    if (before.dialog === "download") open(null);
    else if (!wasForCall)
      pushToast({
        tone: "success",
        title: { key: "dictation.download.ready.title" },
        detail: { key: "dictation.download.ready.detail" },
      });
  }

  function tellFailure(action: ModelAction, error: unknown): void {
    reportHandledError(error, { site: "dictation.model" });
    if (action === "status") change({ failed: true });
    const retry = () => void execute(action);
    if (action === "remove")
      showErrorToast(
        { key: "dictation.settings.remove.error.title" },
        { key: toastKey(action), detail: { key: "dictation.settings.remove.error.detail" }, retry },
      );
    else showErrorToast({ key: "dictation.download.failed.title" }, { key: toastKey(action), retry });
  }

  async function execute(action: ModelAction, origin?: "call"): Promise<void> {
    if (store.getSnapshot().busy) return;
    change({ busy: true });
    const before = applied;
    if (action === "download") isForCall = origin === "call";
    try {
      const status = await request(action);
      dismissToastsByKey(toastKey(action));
      // What was pushed meanwhile is newer.
      if (applied === before) apply(status);
    } catch (error) {
      if (origin === "call") {
        isForCall = false;
        throw error;
      }
      tellFailure(action, error);
    } finally {
      // At once, so that the button that opened the dialog can take the focus back.
      change({ busy: false, ...(action === "remove" && { dialog: null }) });
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    open,
    execute,
    connect() {
      const stop = listen(apply);
      void execute("status");
      return stop;
    },
  };
}

const controlsOf = new WeakMap<MivoBridge, DictationModelControls>();

/** The one set of controls for the desktop that the page runs on; null elsewhere. */
export function dictationModelControls(): DictationModelControls | null {
  const bridge = bridgeOf();
  if (!bridge?.features.localHost) return null;
  const known = controlsOf.get(bridge);
  if (known) return known;
  const controls = createDictationModelControls(
    (action) => askBridge(bridge, dictationRequests.dictation, { action }),
    (listener) => followBridge(bridge, dictationPushes.onDictation, listener),
  );
  controlsOf.set(bridge, controls);
  return controls;
}

const subscribeToNothing = () => () => {};

export function useDictationModel(): (DictationModel & { readonly controls: DictationModelControls }) | null {
  const controls = dictationModelControls();
  const model = useSyncExternalStore(
    controls?.subscribe ?? subscribeToNothing,
    controls?.getSnapshot ?? (() => null),
  );
  return controls && model && { ...model, controls };
}

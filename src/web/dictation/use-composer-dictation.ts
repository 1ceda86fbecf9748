import { dictationRequests } from "@mivo/shared/bridge/requests/dictation";
import { useEffect, useRef, useState } from "react";
import { guardLazyImport } from "../device/app-updated";
import { askBridge, bridgeOf } from "../device/bridge";
import { useStableCallback } from "../hooks/stable-callback";
import { useStore } from "../hooks/use-store";
import { pressedKey } from "../ui/keys";
import { selectionIn } from "../ui/selection";
import { dismissToastsByTitle, pushToast, showErrorToast } from "../ui/toasts";
import { dictationModelControls } from "./model-controls";
import { createDictationSession, type DictationFailureKind } from "./session";
import { spliceWithSpacing } from "./splice";

interface DictatedField {
  readonly value: string;
  readonly onChange: (value: string, caret: number) => void;
  /** Where the person's selection is; the end of the text without it. */
  readonly selection?: (() => { readonly start: number; readonly end: number } | null) | undefined;
  readonly disabled: boolean;
}

/** Says why nothing was written. */
export function showDictationFailure(
  kind: Exclude<DictationFailureKind, "silent">,
  retry: () => void,
  extra: Omit<Parameters<typeof showErrorToast>[1], "retry" | "detail"> = {},
): void {
  showErrorToast(
    { key: `dictation.mic.${kind}.title` },
    { ...extra, detail: { key: `dictation.mic.${kind}.detail` }, retry },
  );
}

/** Loaded once somebody speaks. */
const loadSound = () => guardLazyImport(() => import("./sound"));

const isOffered = () => bridgeOf()?.features.localHost === true;

export type ComposerDictation = ReturnType<typeof useComposerDictation>;

/** Lets the person speak into a text field. */
export function useComposerDictation(field: DictatedField) {
  const { disabled } = field;
  const place = useRef({ text: "", start: 0, end: 0 });
  const caret = useRef(0);

  const insert = useStableCallback((text: string) => {
    const { start, end } = selectionIn(field.value, place.current);
    const next = spliceWithSpacing(field.value, start, end, text);
    caret.current = next.caret;
    field.onChange(next.value, next.caret);
  });
  const tellFailure = useStableCallback((kind: DictationFailureKind) => {
    if (kind !== "silent") showDictationFailure(kind, () => void start());
    else
      pushToast({
        tone: "info",
        title: { key: "dictation.mic.silent.title" },
        detail: { key: "dictation.mic.silent.detail" },
      });
  });
  const [session] = useState(() =>
    createDictationSession({
      async request(request) {
        if (!isOffered()) throw new Error("Dictation needs desktop");
        return askBridge(bridgeOf(), dictationRequests.dictationSpeech, request);
      },
      capture: async (...given) => (await loadSound()).captureMicrophone(...given),
      ready: () => void loadSound().then(({ playDictationChime }) => playDictationChime()),
      schedule(run, ms) {
        const timer = setTimeout(run, ms);
        return () => clearTimeout(timer);
      },
      observeCancel: (listener) => bridgeOf()?.onDictationSpeechCancel(listener) ?? (() => {}),
      insert,
      failure: tellFailure,
    }),
  );

  const start = useStableCallback(async () => {
    const model = dictationModelControls();
    if (disabled || !model) return;
    if (!model.getSnapshot().status) await model.execute("status");
    if (model.getSnapshot().status?.phase !== "ready") {
      model.open("download");
      return;
    }
    const end = field.value.length;
    place.current = { text: field.value, ...(field.selection?.() ?? { start: end, end }) };
    for (const kind of ["silent", "blocked", "error"] as const)
      dismissToastsByTitle(`dictation.mic.${kind}.title`);
    await session.start();
  });

  const phase = useStore(session);
  const busy = phase === "preparing" || phase === "listening" || phase === "writing";

  useEffect(() => {
    if (disabled) session.cancel();
    return session.cancel;
  }, [disabled, session]);
  useEffect(() => {
    if (!busy) return;
    const leave = () => session.cancel();
    const hide = () => {
      if (document.hidden) void session.finish();
    };
    const cancelByKey = (event: KeyboardEvent) => {
      if (pressedKey(event) !== "Escape") return;
      event.preventDefault();
      event.stopImmediatePropagation();
      session.cancel();
    };
    window.addEventListener("pagehide", leave);
    document.addEventListener("visibilitychange", hide);
    window.addEventListener("keydown", cancelByKey, true);
    return () => {
      window.removeEventListener("pagehide", leave);
      document.removeEventListener("visibilitychange", hide);
      window.removeEventListener("keydown", cancelByKey, true);
    };
  }, [busy, session]);

  return {
    available: isOffered(),
    phase,
    spectrum: session.spectrum,
    active: phase === "listening" || phase === "writing",
    busy,
    /** Where the text that was put in ends. */
    caret,
    clear: session.clear,
    cancel: session.cancel,
    finish: session.finish,
    start,
  };
}

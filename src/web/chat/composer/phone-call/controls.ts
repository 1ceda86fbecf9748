import type { PhoneCallMode } from "@mivo/shared/phone/protocol";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import type { VoiceLocale } from "@mivo/shared/voice/contract";
import { showDictationFailure } from "../../../dictation/dictations";
import { spliceWithSpacing } from "../../../dictation/splice";
import { selectionIn } from "../../../ui/selection";
import { pushToast, showErrorToast } from "../../../ui/toasts";
import { attachCallAnalyser } from "../../../voice/call-audio";
import { closeCallSetup } from "../../../voice/call-setup/store";
import {
  callBlockReason,
  OUTCOME_REASONS,
  type PhoneUnavailable,
  phoneUnavailable,
} from "../../../voice/phone-call/availability";
import type { PhoneCallOutcome, PhoneHost, PhoneHostCall } from "../../../voice/phone-call/host";
import { SPECTRUM_FLOOR, type Spectrum } from "../../../voice/spectrum";
import { type CalledChat, startPhoneVoiceCall } from "./start";

/** The person's draft, and where in it they are. */
export interface PhoneField {
  readonly value: string;
  readonly selection: { readonly start: number; readonly end: number };
}

interface ControlOptions {
  readonly host: PhoneHost;
  readonly chat: CalledChat;
  readonly isOffline: () => boolean;
  readonly isDisabled: () => boolean;
  readonly read: () => PhoneField;
  readonly write: (value: string, caret: number) => void;
}

type SessionState = "connecting" | "reconnecting" | "listening" | "thinking" | "speaking" | "writing";

export interface PhoneCallView {
  readonly session: { readonly mode: PhoneCallMode; readonly state: SessionState } | null;
  /** The person types, and is not heard meanwhile. */
  readonly keyboard: boolean;
  /** The coworker's voice. */
  readonly remote: MediaStream | null;
  /** The account may not call. */
  readonly hidden: boolean;
  /** Dictated text came into the draft, or the reason why a mode cannot be used is shown. */
  readonly caption: "draft" | PhoneCallMode | null;
  readonly offlineDialog: boolean;
  /** What the last call left behind. */
  readonly reasons: Readonly<Record<PhoneCallMode, PhoneUnavailable | null>>;
}

const NO_REASONS = { brainstorm: null, dictation: null };
const AT_REST = { session: null, keyboard: false, remote: null } as const;
const IDLE: PhoneCallView = {
  ...AT_REST,
  hidden: false,
  caption: null,
  offlineDialog: false,
  reasons: NO_REASONS,
};

interface Call {
  readonly mode: PhoneCallMode;
  readonly locale: VoiceLocale | undefined;
  readonly isSecondTry: boolean;
  /** The draft before the call. */
  readonly before: PhoneField;
  /** The draft with what was dictated, and where the next text goes. */
  draft: PhoneField;
  cleanups: (() => void)[];
  hasText: boolean;
  /** The computer has told a state. */
  isReady: boolean;
  isFinishing: boolean;
  microphone: MediaStream | null;
  host: PhoneHostCall | null;
}

export type PhoneCallControls = ReturnType<typeof createPhoneCallControls>;

/** Talks from a phone in one chat, with the coworker or into the draft. */
export function createPhoneCallControls(options: ControlOptions) {
  const { host, chat, isOffline, isDisabled, read, write } = options;
  const view = createExternalStore(IDLE);
  const microphone = createExternalStore<Spectrum>(SPECTRUM_FLOOR);
  const playback = createExternalStore<Spectrum>(SPECTRUM_FLOOR);
  const readiness = host.phoneCallReadiness;
  let call: Call | null = null;
  let isOpen = true;

  const change = (changes: Partial<PhoneCallView>) => view.set({ ...view.getSnapshot(), ...changes });
  const refresh = () => readiness?.refresh();
  const reason = (mode: PhoneCallMode, offline = isOffline()) =>
    phoneUnavailable(mode, offline, readiness?.getSnapshot() ?? "update", view.getSnapshot().reasons[mode]);

  function showReason(mode: PhoneCallMode, why: PhoneUnavailable): void {
    const { reasons } = view.getSnapshot();
    const isForAll = why !== "voiceNotReady";
    change({
      reasons: isForAll ? { brainstorm: why, dictation: why } : { ...reasons, [mode]: why },
      caption: mode,
    });
  }
  /** Nothing is in the way but downloads, which the person can agree to. */
  const canBeSetUp = (why: PhoneUnavailable | null) =>
    host.phoneSetup !== undefined && (why === null || why === "voiceNotReady" || why === "dictationNotReady");
  const showOffline = () => change({ caption: null, offlineDialog: true });

  function cleanUp({ cleanups }: Call): void {
    for (const clean of cleanups.splice(0)) clean();
    microphone.set(SPECTRUM_FLOOR);
    playback.set(SPECTRUM_FLOOR);
  }

  function insert(own: Call, text: string): void {
    // Other words may have come into the draft meanwhile.
    const { value } = read();
    const { start, end } = selectionIn(value, { text: own.draft.value, ...own.draft.selection });
    const next = spliceWithSpacing(value, start, end, text);
    own.draft = { value: next.value, selection: { start: next.caret, end: next.caret } };
    own.hasText = true;
    write(next.value, next.caret);
  }
  const restoreDraft = ({ hasText, before, draft }: Call) => {
    if (hasText && read().value === draft.value) write(before.value, before.selection.end);
  };

  function open(mode: PhoneCallMode, locale: VoiceLocale | undefined, isSecondTry: boolean): void {
    const draft = read();
    const own: Call = {
      mode,
      locale,
      isSecondTry,
      before: draft,
      draft,
      cleanups: [],
      hasText: false,
      isReady: false,
      isFinishing: false,
      microphone: null,
      host: null,
    };
    call = own;
    const isCurrent = () => call === own;
    const opened = host.phoneCall(
      { chat_id: chat.id, mode, ...(locale && { reply_locale: locale }) },
      {
        app(line) {
          if (!isCurrent()) return;
          if (line.type === "transcript") {
            if (mode === "dictation") insert(own, line.text);
            return;
          }
          own.isReady = true;
          const state = mode === "dictation" ? "listening" : line.state;
          if (!own.isFinishing) change({ session: { mode, state } });
        },
        microphone(stream) {
          if (!isCurrent()) return;
          own.microphone = stream;
          listen(own, !view.getSnapshot().keyboard);
          own.cleanups.push(attachCallAnalyser(stream, microphone.set));
          for (const track of stream.getAudioTracks())
            track.addEventListener("ended", () => loseMicrophone(own), { once: true });
        },
        audio(track) {
          if (!isCurrent() || mode === "dictation") return;
          const remote = new MediaStream([track]);
          change({ remote });
          own.cleanups.push(attachCallAnalyser(remote, playback.set));
        },
      },
    );
    if (!opened) {
      call = null;
      change({ ...AT_REST, reasons: { ...view.getSnapshot().reasons, [mode]: "offline" } });
      if (mode === "brainstorm") showOffline();
      return;
    }
    own.host = opened;
    change({ keyboard: false, session: { mode, state: isSecondTry ? "reconnecting" : "connecting" } });
    opened.done.then(
      (outcome) => end(own, outcome),
      () => end(own, "failed"),
    );
  }

  function end(own: Call, outcome: PhoneCallOutcome) {
    if (call !== own) return;
    const { mode, locale, hasText } = own;
    call = null;
    cleanUp(own);
    change({ ...AT_REST, ...(hasText && { caption: "draft" }) });
    if (outcome === "disconnected" && mode === "brainstorm" && !own.isSecondTry)
      return open(mode, locale, true);
    const why = OUTCOME_REASONS[outcome];
    if (why) showReason(mode, why);
    else if (outcome === "forbidden") change({ hidden: true });
    else if (outcome === "expired") {
      if (mode === "brainstorm")
        pushToast({
          tone: "info",
          title: { key: "voice.phone.ended.title" },
          detail: { key: "voice.phone.ended.detail" },
        });
    } else if (outcome !== "ended" || !own.isReady) tellFailure(own);
  }

  /** Nothing more will be heard. */
  function loseMicrophone(own: Call): void {
    if (call !== own) return;
    if (own.mode === "dictation") finishDictation();
    else {
      end(own, "failed");
      own.host?.end();
    }
  }

  function tellFailure(own: Call): void {
    const retry = (): void => start(own.mode);
    if (own.mode === "brainstorm") {
      const detail = { key: "voice.phone.failed.detail" } as const;
      showErrorToast({ key: "voice.phone.failed.title" }, { detail, retry, reportAlways: true });
      return;
    }
    restoreDraft(own);
    change({ caption: null });
    const activity = own.host?.failure;
    const report = { code: "dictation.mic.error.title", ...(activity && { activity }) };
    showDictationFailure("error", retry, { report, reportAlways: true });
  }

  function start(mode: PhoneCallMode, locale?: VoiceLocale) {
    if (!isOpen || call) return;
    const why = reason(mode);
    if (mode === "brainstorm" && why === "offline") {
      showOffline();
      return refresh();
    }
    const { phoneSetup } = host;
    if (!locale && mode === "brainstorm" && phoneSetup && canBeSetUp(why) && !isDisabled()) {
      void startPhoneVoiceCall({
        chat,
        setup: phoneSetup,
        offline: showOffline,
        current: () => isOpen && !isDisabled() && !view.getSnapshot().hidden,
        start: (ready) => start(mode, ready),
        unavailable: (refused) =>
          refused === "forbidden" ? change({ hidden: true }) : showReason(mode, "update"),
      });
      return;
    }
    if (!locale && why) {
      showReason(mode, why);
      return refresh();
    }
    if (isDisabled()) return;
    change({ caption: null });
    open(mode, locale, false);
  }

  function stop(): void {
    const own = call;
    if (!own) return;
    call = null;
    cleanUp(own);
    change({ ...AT_REST, ...(own.hasText && { caption: "draft" }) });
    own.host?.end();
  }

  function cancelDictation(): void {
    if (call) restoreDraft(call);
    stop();
    change({ caption: null });
  }

  function finishDictation(): void {
    if (call?.mode !== "dictation" || call.isFinishing) return;
    call.isFinishing = true;
    change({ session: { mode: "dictation", state: "writing" } });
    call.host?.finish();
  }

  /** Who goes on elsewhere has said what they dictated; a call ends. */
  function leave(): void {
    if (call?.mode === "dictation" && call.isReady) finishDictation();
    else stop();
  }

  function toggleKeyboard(): void {
    const keyboard = !view.getSnapshot().keyboard;
    if (call) listen(call, !keyboard);
    change({ keyboard });
  }

  return {
    view,
    microphone,
    playback,
    /** What the reasons depend on besides the view. */
    subscribeReadiness: readiness?.subscribe ?? (() => () => {}),
    reason,
    canBeSetUp,
    start,
    stop,
    cancelDictation,
    finishDictation,
    toggleKeyboard,
    clearCaption(): void {
      if (view.getSnapshot().caption) change({ caption: null });
    },
    closeOfflineDialog: () => change({ offlineDialog: false }),
    /** The computer has told anew how it is. */
    readinessChanged() {
      const { brainstorm, dictation } = view.getSnapshot().reasons;
      change({
        reasons: { brainstorm: callBlockReason(brainstorm), dictation: callBlockReason(dictation) },
      });
    },
    /** The person is back from elsewhere, where they may have changed what was wrong. */
    lookAgain() {
      change({ reasons: NO_REASONS, caption: null });
      refresh();
    },
    /** Nobody sees the page any more. */
    pageHidden: leave,
    /** What Escape means in a call. */
    escape(): void {
      if (call?.mode === "dictation") cancelDictation();
      else if (view.getSnapshot().keyboard) toggleKeyboard();
      else stop();
    },
    open(): void {
      isOpen = true;
    },
    /** The chat is left. */
    close(): void {
      isOpen = false;
      closeCallSetup(chat.id);
      leave();
    },
  };
}

function listen({ microphone }: Call, isHeard: boolean): void {
  for (const track of microphone?.getAudioTracks() ?? []) track.enabled = isHeard;
}

/*
 * Draws what stands beside a message box's text field: the dictation buttons, a status line with a
 * live sound meter, and one button that either sends the draft or begins a call.
 * ComposerMicControls gets the state of the dictation and of the draft as props and hands them
 * down, and clicks go back up through the callbacks in those props. useAction boils the props down
 * to one Action or none, which ActionButton then draws. The refs here hold DOM elements and a
 * focus change that is still due, and the phase of the recording comes from outside.
 */
import type { ExternalStore } from "@mivo/shared/stores/external-store";
import { type ReactNode, useEffect, useRef } from "react";
import { useLingering } from "../hooks/lingering";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { BaseButton } from "../ui/button";
import { Icon } from "../ui/icon";
import type { IconName } from "../ui/icons";
import { SPECTRUM_BANDS, type Spectrum } from "../voice/spectrum";
import type { DictationPhase } from "./session";
import type { ComposerDictation } from "./use-composer-dictation";

/** The text field keeps its focus, and with it the place where the text will go. */
const keepFocus = (event: { preventDefault(): void }) => event.preventDefault();

/** The buttons in a message box. */
export const COMPOSER_BUTTON = {
  shape:
    "mivo-touch inline-flex size-control shrink-0 items-center justify-center rounded-composer-control outline-offset-0 transition-colors duration-(--duration-fast) ease-out",
  quiet: "text-secondary enabled:hover:bg-raised enabled:hover:text-primary disabled:text-disabled",
  strong:
    "bg-accent text-on-accent enabled:hover:bg-accent-hover disabled:bg-disabled-fill disabled:text-disabled",
} as const;
/**
 * Shared with other message boxes through the export above; the short names are for the class
 * strings below.
 */
const { shape: SHAPE, quiet: QUIET, strong: STRONG } = COMPOSER_BUTTON;

/**
 * A button takes one message key, which serves as its label, its title and its tracking name.
 */
interface MicButtonProps {
  readonly message: MessageKey;
  readonly icon: IconName;
  readonly strong?: boolean;
  readonly spinning?: boolean;
  readonly disabled?: boolean;
  /**
   * Asks for the keyboard focus when the button appears, but gets it only if no other element has
   * it.
   */
  readonly takesFocus?: boolean;
  readonly onClick: () => void;
}

function MicButton({ message, icon, strong, spinning, disabled, takesFocus, onClick }: MicButtonProps) {
  const { text } = useI18n();
  const label = text(message);
  const button = useRef<HTMLButtonElement>(null);
  // Runs after the button is in the page, since the ref is empty before that. The body is the
  // active element when nothing else has the focus, so a person who has moved on to another field
  // is not pulled away. Scrolling is held back so that the page does not jump when a recording
  // begins.
  useEffect(() => {
    if (takesFocus && document.activeElement === document.body)
      button.current?.focus({ preventScroll: true });
  }, [takesFocus]);
  return (
    <BaseButton
      ref={button}
      track={message}
      label={label}
      title={label}
      disabled={disabled ?? false}
      onMouseDown={keepFocus}
      onClick={onClick}
      className={`${SHAPE} ${strong ? STRONG : QUIET}`}
    >
      <Icon name={icon} size={18} className={spinning ? "animate-spin" : ""} />
    </BaseButton>
  );
}

interface DictationMicButtonsProps {
  /**
   * Decides which buttons are drawn: cancel and finish while listening, cancel alone while
   * writing, and the microphone in the other phases.
   */
  readonly phase: DictationPhase;
  readonly disabled: boolean;
  readonly onStart: () => void;
  readonly onFinish: () => void;
  readonly onCancel: () => void;
}

export function DictationMicButtons({
  phase,
  disabled,
  onStart,
  onFinish,
  onCancel,
}: DictationMicButtonsProps) {
  // Cancel stays in the same place in both phases, so it keeps its element, and any focus on it,
  // when listening turns into writing. Finish goes away then, as the recording has ended and a
  // second press would have nothing to end.
  if (phase === "listening" || phase === "writing")
    return (
      <>
        <MicButton message="dictation.mic.cancel" icon="x" onClick={onCancel} />
        {phase === "listening" && (
          // The text field gave its focus up: Enter now ends the recording.
          <MicButton message="dictation.mic.finish" icon="check" strong takesFocus onClick={onFinish} />
        )}
      </>
    );
  // The microphone cannot be pressed again while it opens. The spinner takes the icon's place, so
  // the button keeps its size.
  const isPreparing = phase === "preparing";
  return (
    <MicButton
      message="dictation.mic.label"
      icon={isPreparing ? "loader" : "mic"}
      spinning={isPreparing}
      disabled={disabled || isPreparing}
      onClick={onStart}
    />
  );
}

interface SpectrumMeterProps {
  readonly label: string;
  /**
   * Only reading and subscribing are asked for, so a read-only store fits as well.
   */
  readonly spectrum: Pick<ExternalStore<Spectrum>, "getSnapshot" | "subscribe">;
}

/** Moves with the sound. The levels change too often for the view to be drawn each time. */
export function SpectrumMeter({ label, spectrum }: SpectrumMeterProps) {
  const meter = useRef<HTMLSpanElement>(null);
  // Writes the levels straight into the bars' styles, past React, so a new level costs no render.
  // The effect runs again only when another store is passed in, and the returned unsubscribe ends
  // the old subscription first.
  useEffect(() => {
    const show = () => {
      const levels = spectrum.getSnapshot();
      // The bar at index n shows the level at index n, so the bars must stay the direct children
      // of the meter and in the order of the bands. With levels that begin 0.25 and 1, the first
      // bar stands at a quarter of its height and the second at full height. Without a mounted
      // element the list is empty and nothing happens.
      for (const [band, bar] of [...(meter.current?.children ?? [])].entries())
        (bar as HTMLElement).style.transform = `scaleY(${levels[band]})`;
    };
    // Draws the level that the store holds already, as the subscription tells of later changes.
    show();
    return spectrum.subscribe(show);
  }, [spectrum]);
  return (
    <span
      ref={meter}
      role="img"
      aria-label={label}
      className="inline-flex h-composer-line shrink-0 items-end gap-space-2"
    >
      {SPECTRUM_BANDS.map(([from]) => (
        <span
          key={from}
          aria-hidden="true"
          className="h-full w-space-2 origin-bottom rounded-full bg-accent"
        />
      ))}
    </span>
  );
}

interface DictationStatusLineProps {
  readonly dictation: Pick<ComposerDictation, "phase" | "spectrum">;
  /** The sound comes from the person's phone. */
  readonly phoneDictation: boolean;
}

/** Stands in the text field's place while there is something to say of the recording. */
function DictationStatusLine({ dictation, phoneDictation }: DictationStatusLineProps) {
  const { text } = useI18n();
  // Any phase but writing is shown as listening, with the microphone icon and the meter; while
  // writing there is no sound left to show, so the meter goes.
  const isWriting = dictation.phase === "writing";
  return (
    <div className="my-[calc((var(--spacing-control)-var(--spacing-composer-line))/2)] flex min-w-0 flex-1 items-center gap-space-8 px-space-10 text-body text-secondary leading-composer-line">
      <Icon
        name={isWriting ? "loader" : "mic"}
        className={`${isWriting ? "animate-spin" : ""} ${!isWriting || phoneDictation ? "text-accent-text" : ""}`}
      />
      <span role="status" className="truncate">
        {text(isWriting ? "dictation.mic.transcribing" : "dictation.mic.listening")}
      </span>
      {!isWriting && <SpectrumMeter label={text("dictation.mic.meter")} spectrum={dictation.spectrum} />}
    </div>
  );
}

/** Whether a call can begin here, and how. */
export type VoiceStart =
  | { readonly availability: "unavailable" }
  | {
      /**
       * May be left out, which counts as available; only the explicit "unavailable" rules a call
       * out.
       */
      readonly availability?: "available";
      readonly agent: string;
      readonly onStart: () => void;
      readonly availableReadOnly?: boolean;
      /** Something is on its way to the coworker; the button that sends keeps its place until then. */
      readonly isHeld?: boolean;
    };

interface ComposerMicControlsProps {
  readonly dictation: Pick<
    ComposerDictation,
    "phase" | "spectrum" | "active" | "busy" | "cancel" | "finish" | "start"
  >;
  readonly phoneDictation?: boolean;
  readonly disabled: boolean;
  /**
   * Its presence marks a message as pending, and its text then replaces the label of the send
   * button.
   */
  readonly pendingLabel?: string | undefined;
  readonly sendLabel: string;
  readonly sendTitle?: string | undefined;
  readonly sendDisabled: boolean;
  readonly uploadsPending: boolean;
  /**
   * Chooses between sending and calling: with a draft the button sends, without one it can offer a
   * call.
   */
  readonly hasDraft: boolean;
  readonly onSend: () => void;
  readonly focusDraft: () => void;
  /**
   * Read only once there is neither a draft nor a pending message, and no dictation is busy.
   */
  readonly voiceStart: VoiceStart;
  readonly dictationAvailability: "available" | "unavailable";
  /** In place of the microphone. */
  readonly dictationStart?: ReactNode;
}

/** What stands beside the text field: the microphone, and the button that sends or calls. */
export function ComposerMicControls(props: ComposerMicControlsProps) {
  const { dictation, disabled, pendingLabel, phoneDictation = false, dictationStart } = props;
  // Compared with undefined and not tested for truth, so that a blank label still counts as
  // pending.
  const isPending = pendingLabel !== undefined;
  return (
    <>
      {dictation.active && <DictationStatusLine dictation={dictation} phoneDictation={phoneDictation} />}
      {props.dictationAvailability === "available" &&
        (dictationStart ?? (
          <DictationMicButtons
            phase={dictation.phase}
            disabled={disabled || isPending}
            onStart={() => void dictation.start()}
            onFinish={() => void dictation.finish()}
            onCancel={dictation.cancel}
          />
        ))}
      <ActionButton {...props} isPending={isPending} />
    </>
  );
}

/**
 * What the one button does at the moment. Apart from kind and onClick, the fields are passed on to
 * the button as they are, so their names must match its props.
 */
interface Action {
  readonly kind: "send" | "call";
  readonly track: MessageKey;
  readonly label: string;
  readonly title: string;
  readonly disabled: boolean;
  readonly onClick: () => void;
  readonly availableReadOnly?: boolean;
}

/**
 * Goes from the strongest claim to the weakest: a busy dictation, then a draft or a pending
 * message, then whether a call is possible, then a held message, and the call last. The order
 * matters: a draft must win over the call, or a typed message could not be sent where calls are
 * available. null means that no button is drawn.
 */
function useAction(props: ComposerMicControlsProps & { readonly isPending: boolean }): Action | null {
  const { dictation, pendingLabel, sendLabel, sendTitle, voiceStart, onSend } = props;
  const { text } = useI18n();
  // Built first because three of the outcomes below use it, two of them with disabled forced on.
  // With a pending label and no title of its own, both label and title show the pending label.
  const send: Action = {
    kind: "send",
    track: "chat.composer.send",
    label: pendingLabel ?? sendLabel,
    title: sendTitle ?? pendingLabel ?? sendLabel,
    disabled: props.disabled || props.sendDisabled || props.uploadsPending || props.isPending,
    onClick: onSend,
  };
  // While listening there is no button here at all; in any other busy phase send keeps its place,
  // disabled.
  if (dictation.busy) return dictation.phase === "listening" ? null : { ...send, disabled: true };
  if (props.hasDraft || props.isPending) return send;
  if (voiceStart.availability === "unavailable") return null;
  const { agent, onStart, availableReadOnly = false, isHeld = false } = voiceStart;
  // Keeps the send button where it is, so that it does not turn into a call and back while
  // something is under way.
  if (isHeld) return { ...send, disabled: true };
  return {
    kind: "call",
    track: "brainstorm.voice.turnOn",
    label: text("brainstorm.voice.turnOn", { agent }),
    title: text("brainstorm.voice.turnOnTooltip", { agent }),
    disabled: false,
    onClick: onStart,
    availableReadOnly,
  };
}

/**
 * One object for the life of the module, so that the value given to useLingering is the same on
 * each render; a literal inside the component would be a new one each time.
 */
const SEND = {};
/** So long a second click is still meant for the button that was there. */
const SECOND_CLICK_MS = 1000;

/** With each message sent the button is disabled for a moment, which would flash. */
const BRIEFLY_DISABLED = "disabled:[transition-delay:2s]";

/** One button for sending and calling, so that it can turn from the one into the other. */
function ActionButton(props: ComposerMicControlsProps & { readonly isPending: boolean }) {
  const { hasDraft, focusDraft } = props;
  const action = useAction(props);
  // Stays true for a while after send has turned into something else. Someone who clicks twice to
  // send would otherwise hit the call button with the second click and begin a call unasked.
  const wasSend = useLingering(action?.kind === "send" ? SEND : null, SECOND_CLICK_MS) !== null;
  const button = useRef<HTMLButtonElement>(null);
  // Remembers from the click until the draft is gone that the focus has to go back to the text
  // field.
  const isFocusDue = useRef(false);
  // Runs when hasDraft changes. If the draft is gone after a press by key, the focus returns to
  // the text field. The mark is cleared either way, so a later change of the draft does not move
  // the focus by surprise.
  useEffect(() => {
    if (!hasDraft && isFocusDue.current) focusDraft();
    isFocusDue.current = false;
  }, [hasDraft, focusDraft]);
  // Stands below the hooks, because React needs the same hooks in the same order on each render.
  if (!action) return null;
  const { kind, onClick, ...core } = action;
  return (
    <BaseButton
      {...core}
      disabled={core.disabled || (kind === "call" && wasSend)}
      ref={button}
      onMouseDown={keepFocus}
      onClick={() => {
        // Pressed with a key, it takes the focus along when it goes.
        isFocusDue.current = document.activeElement === button.current;
        // Called after the focus is noted, since sending may clear the draft and disable the
        // button, which can then lose the focus.
        onClick();
      }}
      className={`${SHAPE} ${STRONG} relative ${hasDraft ? "" : BRIEFLY_DISABLED}`}
    >
      {(["send", "call"] as const).map((each) => (
        <Icon
          key={each}
          name={each === "send" ? "arrow-up" : "phone"}
          size={18}
          className={`absolute transition-opacity duration-(--duration-fast) ease-out ${each === kind ? "" : "opacity-0"}`}
        />
      ))}
    </BaseButton>
  );
}

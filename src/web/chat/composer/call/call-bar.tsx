/*
 * Draws the bar that takes the place of the message box during a call, both while the person talks
 * and while they type. The caller chooses between the two by passing a field or null, and the
 * dimmed meter, the pressed toggle and the Escape shortcut follow from that. Keyboard focus is
 * handed back and forth: CallTextField takes it when it appears or is asked for again, and
 * KeyboardToggle takes it back when the field goes. Ids derived from the bar's id tie the toggle,
 * the field and the hint together. useWriteRequests is for the bar's owner, who opens the field
 * when a request to write comes in.
 */
import { type ComponentProps, type ReactNode, useEffect, useRef } from "react";
import { COMPOSER_BUTTON, SpectrumMeter } from "../../../dictation/mic-controls";
import { useStableCallback } from "../../../hooks/stable-callback";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import { useI18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { Icon } from "../../../ui/icon";
import type { IconName } from "../../../ui/icons";
import { TalkingMascot } from "../../../ui/mascot/talking-mascot";
import { ComposerHint } from "../hint";
import type { ComposerProps, FocusRequest } from "../input";
import { useEnterKeyMode, useSendKey } from "../send-key";
import { TextField } from "../text-field";

type MessageProps = Pick<
  ComposerProps,
  "label" | "placeholder" | "sendLabel" | "sendTitle" | "focusRequest" | "mode" | "modeKey" | "aside"
>;

/** What a call shows of how it stands, beside what is its own. */
type CallStatus = "keyboard" | "speaking" | "listening";

/**
 * The wording common to all call bars; a caller with more states spreads this into a table of its
 * own. The check against CallBarProps makes sure that each icon and message key exists, while "as
 * const" keeps the exact keys for lookups.
 */
export const CALL_STATUS = {
  keyboard: { icon: "keyboard", text: "brainstorm.voice.paused" },
  speaking: { icon: "speaker", text: "brainstorm.voice.speaking" },
  listening: { icon: "mic", text: "dictation.mic.listening" },
} as const satisfies Record<CallStatus, CallBarProps["status"]>;

interface CallBarProps {
  /** Of the bar; the parts that name each other derive theirs from it. */
  readonly id: string;
  /** The coworker's name. */
  readonly agent: string;
  readonly message: MessageProps;
  readonly status: { readonly icon: IconName; readonly text: MessageKey };
  /**
   * Null leaves the meter out altogether. The label tells whose sound it shows, the coworker's
   * playback or the person's microphone.
   */
  readonly meter: {
    readonly label: "brainstorm.voice.playback" | "dictation.mic.meter";
    readonly spectrum: ComponentProps<typeof SpectrumMeter>["spectrum"];
  } | null;
  readonly mascot: ComponentProps<typeof TalkingMascot>;
  /** Where the person types; null while they talk. */
  readonly field: ReactNode;
  /** Says how messages are sent, and who answers. */
  readonly hasFooter?: boolean;
  readonly onKeyboard: () => void;
  readonly onEnd: () => void;
}

/** Stands in the message box's place during a call, on this computer or from a phone. */
export function CallBar(props: CallBarProps) {
  const { id, agent, message, status, meter, field, hasFooter = true, onEnd } = props;
  const { text } = useI18n();
  const enterMode = useEnterKeyMode();
  // The field alone decides this, so the bar cannot disagree with what it shows. Escape is
  // announced on one button at a time: on the toggle while typing, where it closes the field, and
  // otherwise on the button that hangs up.
  const isTyping = field !== null;
  const { mode, modeKey = "", aside } = message;
  return (
    // The mascot would cover what stands above.
    <div data-in-call className="flex min-w-0 flex-col not-first:pt-illustration-peek-clip">
      <div aria-hidden="true" className="flex justify-end px-space-20">
        {/* Placed by none of the boxes around it, so that it may look out over their edge. */}
        <div className="pointer-events-none absolute h-illustration-peek-clip -translate-y-full overflow-hidden">
          <TalkingMascot {...props.mascot} />
        </div>
      </div>
      <div
        data-toast-floor
        className="mb-space-6 flex min-w-0 flex-col gap-space-4 rounded-xl border border-control bg-surface p-space-4 transition-colors duration-(--duration-fast) ease-out focus-within:border-focus-ring"
      >
        {field}
        <div className="flex items-center gap-space-4">
          {/* Where there is no room for both words and meter, the words have it. */}
          <div className="grid min-w-0 flex-1 grid-cols-[auto_minmax(0,max-content)_minmax(0,1fr)] items-center gap-space-8 px-space-10 text-body text-secondary leading-composer-line">
            <Icon
              name={status.icon}
              className={status.icon === "loader" ? "animate-spin" : isTyping ? "" : "text-accent-text"}
            />
            <span role="status" className="wrap-break-word">
              {text(status.text, { agent })}
            </span>
            {meter && (
              <span className={`overflow-hidden ${isTyping ? "opacity-50" : ""}`}>
                <SpectrumMeter label={text(meter.label, { agent })} spectrum={meter.spectrum} />
              </span>
            )}
          </div>
          <KeyboardToggle isTyping={isTyping} controls={fieldId(id)} onClick={props.onKeyboard} />
          <BaseButton
            track="brainstorm.voice.turnOff"
            label={text("brainstorm.voice.turnOff")}
            title={text("brainstorm.voice.turnOffTooltip")}
            {...(!isTyping && { keyShortcuts: "Escape" })}
            onClick={onEnd}
            className={`${COMPOSER_BUTTON.shape} bg-danger text-canvas enabled:hover:opacity-90`}
          >
            <Icon name="phone-off" size={18} />
          </BaseButton>
        </div>
      </div>
      {hasFooter && (
        <ComposerHint
          hintId={hintId(id)}
          enterMode={enterMode}
          mode={mode}
          modeKey={modeKey}
          aside={aside}
          keyHint={false}
        />
      )}
    </div>
  );
}

/**
 * Both ends of each reference must use these helpers. With a bar id of "a", the toggle controls
 * "a-field", which is the id of the text area, and the text area is described by "a-hint", which
 * is the id of the footer's hint.
 */
const fieldId = (barId: string) => `${barId}-field`;
const hintId = (barId: string) => `${barId}-hint`;

interface KeyboardToggleProps {
  readonly isTyping: boolean;
  readonly controls: string;
  readonly onClick: () => void;
}

function KeyboardToggle({ isTyping, controls, onClick }: KeyboardToggleProps) {
  const { text } = useI18n();
  const button = useRef<HTMLButtonElement>(null);
  // Runs once, when the bar appears. The browser falls back to the body when the focused element
  // is removed, so the check for the body takes focus just where it was lost and leaves it alone
  // if the person has already moved elsewhere.
  useEffect(() => {
    // What began the call had the focus and is gone.
    if (document.activeElement === document.body) button.current?.focus({ preventScroll: true });
  }, []);
  // The work is in the cleanup, which runs when isTyping turns from true to false. Opening the
  // field needs nothing here, because CallTextField focuses itself. The optional call covers the
  // bar going away as a whole, when there is no button left to focus.
  useEffect(() => {
    if (!isTyping) return;
    // The text field had the focus and is gone.
    return () => button.current?.focus({ preventScroll: true });
  }, [isTyping]);
  return (
    <BaseButton
      ref={button}
      track="brainstorm.voice.keyboard"
      label={text("brainstorm.voice.keyboard")}
      title={text(isTyping ? "brainstorm.voice.keyboardCloseTooltip" : "brainstorm.voice.keyboardTooltip")}
      pressed={isTyping}
      {...(isTyping && { controls, keyShortcuts: "Escape" })}
      onClick={onClick}
      className={`${COMPOSER_BUTTON.shape} ${COMPOSER_BUTTON.quiet} aria-pressed:bg-raised aria-pressed:text-primary`}
    >
      <Icon name="keyboard" size={18} />
    </BaseButton>
  );
}

interface CallTextFieldProps {
  readonly barId: string;
  readonly message: MessageProps;
  readonly value: string;
  /**
   * The caret is the end of the selection after the change, so the owner gets text and position
   * from the same moment.
   */
  readonly onChange: (text: string, caret: number) => void;
  /** Nothing can be sent now. */
  readonly isHeld: boolean;
  readonly onSend: () => void;
}

/** Where the person types in a call. */
export function CallTextField({ barId, message, value, onChange, isHeld, onSend }: CallTextFieldProps) {
  const { label, placeholder, sendLabel, sendTitle, focusRequest } = message;
  // Text of nothing but spaces or line breaks counts as empty. The same flag goes to the send key
  // and to the button, so that neither sends what the other refuses.
  const blocked = isHeld || value.trim() === "";
  const { keySend } = useSendKey({ blocked, onSend });
  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request asks anew.
  useEffect(() => {
    // Runs when the field appears and again with each new request. The length is read from the
    // element itself, so "Order" puts the caret at 5, behind the last letter, and the person can
    // go on writing. Scrolling is prevented so that the page does not jump when focus moves.
    const end = field.current?.value.length ?? 0;
    field.current?.focus({ preventScroll: true });
    field.current?.setSelectionRange(end, end);
  }, [focusRequest]);
  return (
    <div className="flex min-w-0 items-end gap-space-4">
      <TextField
        onField={(node) => {
          // The element is kept here for the focus effect above; it is null whenever the field is
          // not mounted.
          field.current = node;
        }}
        id={fieldId(barId)}
        rows={1}
        value={value}
        aria-label={label}
        aria-describedby={hintId(barId)}
        placeholder={placeholder}
        onChange={({ target }) => onChange(target.value, target.selectionEnd)}
        onKeyDown={keySend}
        className="my-[calc((var(--spacing-control)-var(--spacing-composer-line))/2)] field-sizing-content max-h-[calc(8*var(--spacing-composer-line))] min-w-0 flex-1 resize-none overflow-y-auto bg-transparent px-space-10 text-body text-primary leading-composer-line outline-none placeholder:text-secondary pointer-coarse:text-field-touch"
      />
      <BaseButton
        track="chat.composer.send"
        label={sendLabel}
        title={sendTitle ?? sendLabel}
        disabled={blocked}
        onClick={onSend}
        className={`${COMPOSER_BUTTON.shape} ${COMPOSER_BUTTON.strong}`}
      >
        <Icon name="arrow-up" size={18} />
      </BaseButton>
    </div>
  );
}

/** Hears of each time during the call that the person asks to write. */
export function useWriteRequests(request: FocusRequest | null = null, onRequest: () => void): void {
  const answer = useStableCallback(onRequest);
  // Starts with the request that is already there, so one made before the call is not answered
  // again when the call begins.
  const answered = useRef(request);
  useEffect(() => {
    // Requests are compared by identity, so a second one with the same content still counts as
    // new. This also ends the run when the effect repeats for another reason than a new request.
    if (answered.current === request) return;
    // Noted before the look at writes: a request that does not ask to write is used up as well,
    // and does not open the keyboard.
    answered.current = request;
    if (request?.writes) answer();
  }, [request, answer]);
}

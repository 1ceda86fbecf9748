/*
 * Mounts the message box and its companions with fixed data and handlers that stay in the page, so
 * nothing written here reaches a recipient. The plain boxes go through one local wrapper that owns
 * the draft and a short sending phase. The dictation controls are given a frozen phase each, while
 * the mention and quoting examples keep a draft of their own. State is local to each example,
 * except for the coworkers store, which the mention example fills when it mounts.
 */
import { CoworkerSchema } from "@mivo/shared/records/coworker";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useState } from "react";
import { ComposerInput, type ComposerProps } from "../chat/composer/input";
import { type Coworker, MentionPicker } from "../chat/composer/mention-picker";
import { type Mention, stillNamed } from "../chat/composer/mentions";
import { quoteIntoMessage } from "../chat/composer/quote-reply";
import { MessageMarkdown } from "../chat/markdown/text";
import { QuotableMessage } from "../chat/transcript/quote/quotable-message";
import { RovingFocusProvider } from "../chat/transcript/quote/roving-focus";
import { ComposerMicControls } from "../dictation/mic-controls";
import { coworkersStore } from "../stores/records";
import { DropdownMenu } from "../ui/menu";
import { Section } from "./specimens";

/**
 * Nine lines, two of them blank, so this specimen shows a draft that needs more height than a
 * single line.
 */
const LONG =
  "Could you compare the three reports from last quarter?\n\nI need:\n- the totals of each region\n- what changed since June\n- which orders are missing\n- who entered them\n\nPlease leave the files as they are, and write what you find into a new one.";

/** The message box in each of its states. */
export function ComposerSpecimens() {
  return (
    <Section title="Composer">
      <Composer id="composer-empty" />
      <Composer id="composer-long" text={LONG} keyHint={false} />
      <Composer
        id="composer-working"
        text="And the returns, please"
        workingHint="Ana reads it while working."
        keyHint={false}
      />
      <Composer pendingLabel="Sending…" disabled keyHint={false} />
      <Composer disabled placeholder="Ana has a lot to do. Please wait a moment." keyHint={false} />
      <Composer id="composer-controls" workingHint="Ana reads it while working." mode={<ModeMenu />} />
      <Dictations />
      <ThreadComposer />
      <QuotedAnswers />
    </Section>
  );
}

/** Sends to nobody: for a moment the box is as it is while a message is on its way. */
function Composer({
  id,
  text = "",
  ...state
}: Partial<ComposerProps> & { readonly id?: string; readonly text?: string }) {
  // `text` is only the starting draft: React reads it on the first render, and a later change of
  // the prop would not replace what was typed.
  const [value, setValue] = useState(text);
  const [isSending, setIsSending] = useState(false);
  // The first two updates are made in one event, so React shows the emptied box and the sending
  // state in the same render. The draft is not kept for a retry.
  const send = () => {
    setIsSending(true);
    setValue("");
    // Only the sending state waits for the timer. The draft is already empty when the box becomes
    // usable again after 300 ms.
    setTimeout(() => setIsSending(false), 300);
  };
  // The order of the props matters. `state` is spread after the defaults, so a specimen that
  // passes `disabled` and `pendingLabel="Sending…"` stays that way, whatever `isSending` says.
  // `draftId` comes after the spread and therefore cannot be overridden by a specimen.
  return (
    <div id={id} className="w-full max-w-measure">
      <ComposerInput
        label="Message Ana"
        placeholder="Write a message to Ana…"
        sendLabel="Send"
        value={value}
        onChange={setValue}
        onSend={send}
        disabled={isSending}
        pendingLabel={isSending ? "Sending…" : undefined}
        {...state}
        draftId=""
      />
    </div>
  );
}

/**
 * Eight fixed levels from 0.14 to 1, held in a store because `spectrum` is handed the store itself
 * and not an array. All phases share it, and nothing here updates it, so the picture stands still.
 */
const SOUND = createExternalStore([0.3, 0.8, 1, 0.7, 0.5, 0.4, 0.2, 0.14]);
const CAN_CALL = { agent: "Ana", onStart: () => {} };

/** What stands in the message box while somebody speaks into it. */
function Dictations() {
  const phases = ["idle", "preparing", "listening", "writing"] as const;
  return phases.map((phase) => {
    // The two flags differ in one phase: "preparing" is busy but not yet active. "idle" is
    // neither, while "listening" and "writing" are both.
    const active = phase === "listening" || phase === "writing";
    // The phase comes from the loop and the handlers are empty, so pressing a control never moves
    // a specimen on to another phase.
    const dictation = {
      phase,
      active,
      busy: phase !== "idle",
      spectrum: SOUND,
      cancel: () => {},
      start: async () => {},
      finish: async () => {},
    };
    return (
      <div
        key={phase}
        className="flex w-full max-w-measure items-end justify-end rounded-xl border border-control bg-surface p-space-4"
      >
        <ComposerMicControls
          dictation={dictation}
          disabled={false}
          sendLabel="Send"
          sendDisabled={false}
          uploadsPending={false}
          hasDraft={false}
          onSend={() => {}}
          focusDraft={() => {}}
          voiceStart={CAN_CALL}
          dictationAvailability="available"
        />
      </div>
    );
  });
}

function ModeMenu() {
  const items = [{ label: "Ask when needed", track: "common.close", onSelect: () => {} }] as const;
  return (
    <DropdownMenu variant="quiet" track="common.close" label="Ask when needed" icon="shield" items={items} />
  );
}

/**
 * The id is the name in lower case, so "Ana" becomes "ana"; the member and lead ids given to the
 * picker below rely on this. The names overlap on purpose of the example: "Ana" begins "Anabel"
 * and "bel" ends it, which gives name matching something to tell apart.
 */
const coworkers = ["Ana", "Bo", "Anabel", "Bel", "Chiara"].map((name): Coworker => {
  const value = CoworkerSchema.parse({
    version: 1,
    organization_id: null,
    user_id: null,
    name,
    engine: null,
    model: null,
  });
  return { id: name.toLowerCase(), value };
});

/** A thread that Ana leads and Bo takes part in. */
function ThreadComposer() {
  // Text and mentions sit in one object so that they change in one step, and no render pairs a new
  // text with the mentions of an old one.
  const [message, setMessage] = useState({ text: "", mentions: [] as readonly Mention[] });
  const [sent, setSent] = useState("");
  // Runs after mounting, since writing to a shared store during render could update other
  // components in the middle of it. The empty dependency list keeps later renders from writing
  // again. The list is not handed to the picker as a prop.
  useEffect(() => coworkersStore.set(coworkers), []);
  const { text, mentions } = message;
  // On a change, newly added mentions go before the earlier ones, and `stillNamed` gets the
  // combined list with the new text. With "ana" chosen and "bo" added, it receives bo, then ana.
  return (
    <div id="composer-thread" className="w-full max-w-measure">
      <MentionPicker
        draftId=""
        label="Message Ana"
        placeholder="Message Ana, or type @ to mention someone"
        sendLabel="Send"
        value={text}
        chosen={mentions}
        memberIds={["ana", "bo"]}
        recipient={coworkers[0] ?? null}
        leadId="ana"
        onChange={(next, added = []) =>
          setMessage({ text: next, mentions: stillNamed(next, [...added, ...mentions], coworkers) })
        }
        onSend={() => {
          setSent(`${text} → ${mentions.map(({ id }) => id).join()}`);
          // Both parts are cleared together, so a mention cannot carry over into the next message.
          setMessage({ text: "", mentions: [] });
        }}
      />
      <output>{sent}</output>
    </div>
  );
}

/** Answers of which parts can be quoted. */
function QuotedAnswers() {
  const [value, setValue] = useState("");
  // Uses the updater form so that each quote builds on the latest draft. Quoting from one answer
  // and then from the other passes the first result on to the second call.
  const quote = (selected: string) => setValue((text) => quoteIntoMessage(text, selected));
  // Both answers share one focus provider, and the input stays outside it. The answer text is also
  // the key, so two answers must not have the same text.
  return (
    <div id="composer-quote" className="flex w-full max-w-measure flex-col gap-space-16">
      <RovingFocusProvider>
        {["The totals agree.\n\nTwo orders are missing.", "I found both.\n\nShall I add them?"].map(
          (answer) => (
            <QuotableMessage key={answer} name="Ana" label="Quote in reply" onQuote={quote}>
              <MessageMarkdown text={answer} />
            </QuotableMessage>
          ),
        )}
      </RovingFocusProvider>
      <ComposerInput
        draftId=""
        label="Message Ana"
        placeholder="Write a message to Ana…"
        sendLabel="Send"
        value={value}
        onChange={setValue}
        onSend={() => setValue("")}
      />
    </div>
  );
}

import { useState } from "react";
import { ComposerInput, type ComposerProps } from "../chat/composer/input";
import { Section } from "./specimens";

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
    </Section>
  );
}

/** Sends to nobody: for a moment the box is as it is while a message is on its way. */
function Composer({
  id,
  text = "",
  ...state
}: Partial<ComposerProps> & { readonly id?: string; readonly text?: string }) {
  const [value, setValue] = useState(text);
  const [isSending, setIsSending] = useState(false);
  const send = () => {
    setIsSending(true);
    setValue("");
    setTimeout(() => setIsSending(false), 300);
  };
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
      />
    </div>
  );
}

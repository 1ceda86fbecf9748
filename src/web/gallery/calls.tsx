import { createExternalStore } from "@mivo/shared/stores/external-store";
import { type BrainstormLoop, createBrainstormLoop } from "@mivo/shared/voice/conversation";
import { useEffect, useState } from "react";
import { BrainstormVoiceBar } from "../chat/composer/call/brainstorm-voice-bar";
import { Section } from "./specimens";

const SOUND = createExternalStore([0.3, 0.8, 1, 0.7, 0.5, 0.4, 0.2, 0.14]);
const nothing = () => {};

/** A call that hears and says nothing, and stays as it is. */
const stillCall = (): BrainstormLoop =>
  createBrainstormLoop({
    capture: async () => {},
    waitsForPerson: () => false,
    cancelVoice: nothing,
    transcribe: () => ({ feed: nothing, finish: async () => "", cancel: nothing }),
    send: async () => true,
    prepareVoice: () => async () => ({ ok: true }),
    prepareCues: () => ({ first: [], later: [], speak: async () => ({ ok: true }) }),
    now: () => 0,
    schedule: () => nothing,
    languages: Promise.resolve({}),
    ready: nothing,
    failure: nothing,
  });

/** What stands in the message box's place during a call; its keyboard can be opened and closed. */
export function CallSpecimens() {
  return (
    <Section title="Calls">
      <Call id="call-connecting" />
      <Call id="call-listening" shown="listening" />
      <Call id="call-sending" shown="sending" />
      <Call id="call-speaking" shown="speaking" />
      <Call id="call-long-name" shown="speaking" agent="Maximiliana Featherstonehaugh" />
      <Call id="call-keyboard" shown="listening" typed="And the returns, please" />
    </Section>
  );
}

interface CallProps {
  readonly id: string;
  readonly shown?: "listening" | "sending" | "speaking";
  readonly typed?: string;
  readonly agent?: string;
}

function Call({ id, shown, typed, agent = "Ana" }: CallProps) {
  const [loop] = useState(stillCall);
  useEffect(() => {
    void loop.start();
    if (typed !== undefined) {
      loop.openKeyboard();
      loop.setKeyboardText(typed);
    }
    return loop.stop;
  }, [loop, typed]);
  const [state] = useState(() => createExternalStore(shown ?? "listening"));
  return (
    <div id={id} className="relative w-full max-w-measure pt-illustration-peek">
      <BrainstormVoiceBar
        loop={{ ...loop, state, meter: SOUND }}
        isConnected={shown !== undefined}
        message={{
          label: `Message ${agent}`,
          placeholder: `Write a message to ${agent}…`,
          sendLabel: "Send",
        }}
        chat={id}
        agent={agent}
        onEnd={nothing}
      />
    </div>
  );
}

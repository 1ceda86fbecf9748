import type { PhoneCallState } from "@mivo/shared/phone/protocol";
import { useState } from "react";
import { PhoneComposer } from "../chat/composer/phone-call/phone-composer";
import type { PhoneCallOutcome, PhoneHost, PhoneReadiness } from "../voice/phone-call/host";
import { Section } from "./specimens";

const READY = { desktop_running: true, dictation_ready: true, voice_ready: true };

/** A computer that tells this at the start of a call, and then nothing more until the phone hangs up. */
function computer(
  state: Extract<PhoneCallState, { readonly type: "state" }>["state"] | null,
  readiness: PhoneReadiness = READY,
): PhoneHost {
  return {
    phoneCall({ mode }, { app }) {
      let end = (_outcome: PhoneCallOutcome) => {};
      const done = new Promise<PhoneCallOutcome>((resolve) => {
        end = resolve;
      });
      if (state) queueMicrotask(() => app({ type: "state", state }));
      if (mode === "dictation")
        queueMicrotask(() => app({ type: "transcript", text: "Hello from my phone." }));
      return { done, end: () => end("ended"), finish: () => end("ended") };
    },
    phoneCallReadiness: { subscribe: () => () => {}, getSnapshot: () => readiness, refresh: () => {} },
  };
}

/** The message box on a phone. Whoever calls or dictates sees how each computer takes it. */
export function PhoneCallSpecimens() {
  return (
    <Section title="Phone calls">
      <OnPhone id="phone-ready" host={computer("listening")} />
      <OnPhone id="phone-no-voice" host={computer("listening", { ...READY, dictation_ready: false })} />
      <OnPhone id="phone-connecting" host={computer(null)} />
      <OnPhone id="phone-listening" host={computer("listening")} />
      <OnPhone id="phone-speaking" host={computer("speaking")} />
    </Section>
  );
}

interface OnPhoneProps {
  readonly id: string;
  readonly host: PhoneHost;
}

function OnPhone({ id, host }: OnPhoneProps) {
  const [value, setValue] = useState("");
  return (
    <div id={id} className="w-full max-w-measure pt-space-32">
      <PhoneComposer
        host={host}
        chat={{ id, agent: "Ana", coworkerId: "" }}
        message={{
          ...{ label: "Message Ana", placeholder: "Write a message to Ana…", sendLabel: "Send" },
          ...{ value, onChange: setValue, onSend: () => setValue(""), keyHint: false },
        }}
      />
    </div>
  );
}

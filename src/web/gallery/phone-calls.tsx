import type { PhoneCallState } from "@mivo/shared/phone/protocol";
import { PhoneComposer } from "../chat/composer/phone-call/phone-composer";
import { clearDraft, setDraftText, useDraftText } from "../stores/drafts";
import { Button } from "../ui/button";
import { CallSetupFailureDialog } from "../voice/call-setup/dialogs";
import { type CallSetupStatus, openCallSetup } from "../voice/call-setup/store";
import type { PhoneCallOutcome, PhoneHost, PhoneReadiness } from "../voice/phone-call/host";
import { Section, Specimens } from "./specimens";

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
      <CallSetups />
      <OnPhone id="phone-ready" host={computer("listening")} />
      <OnPhone id="phone-no-voice" host={computer("listening", { ...READY, dictation_ready: false })} />
      <OnPhone id="phone-connecting" host={computer(null)} />
      <OnPhone id="phone-listening" host={computer("listening")} />
      <OnPhone id="phone-speaking" host={computer("speaking")} />
    </Section>
  );
}

const part = (phase: CallSetupStatus["voice"]["phase"], downloaded = 0, error?: "space") => ({
  phase,
  size: 39_200_000,
  downloaded,
  ...(error && { error }),
});
const SETUPS = {
  both: { dictation: part("none"), voice: part("none") },
  "one more": { dictation: part("ready"), voice: part("none") },
  downloading: { dictation: part("downloading", 12_000_000), voice: part("verifying", 39_200_000) },
  failed: { dictation: part("failed", 30_000_000), voice: part("ready") },
  "no space": { dictation: part("failed", 0, "space"), voice: part("none") },
  offline: "offline",
} as const satisfies Readonly<Record<string, CallSetupStatus | "offline">>;

/** What stands between a person and their first call. */
function CallSetups() {
  const open = (name: string, status: CallSetupStatus | "offline") =>
    openCallSetup({
      chat: name,
      agent: "Ana",
      reply: "en",
      selection: name,
      phone: name !== "both",
      port: {
        check: async () => status,
        subscribe: () => () => {},
        download: async () => {},
        cancel: async () => {},
      },
      start: () => {},
      callFromToast: () => {},
    });
  return (
    <Specimens name="Before a call">
      {Object.entries(SETUPS).map(([name, status]) => (
        <Button
          key={name}
          variant="secondary"
          track="brainstorm.voice.turnOn"
          availableReadOnly
          onClick={() => open(name, status)}
        >
          {name}
        </Button>
      ))}
      <CallSetupFailureDialog />
    </Specimens>
  );
}

interface OnPhoneProps {
  readonly id: string;
  readonly host: PhoneHost;
}

function OnPhone({ id, host }: OnPhoneProps) {
  const value = useDraftText(id);
  return (
    <div id={id} className="w-full max-w-measure pt-space-32">
      <PhoneComposer
        host={host}
        chat={{ id, agent: "Ana", coworkerId: "" }}
        message={{
          label: "Message Ana",
          placeholder: "Write a message to Ana…",
          sendLabel: "Send",
          draftId: id,
          value,
          onChange: (text) => setDraftText(id, text),
          onSend: () => clearDraft(id),
          keyHint: false,
        }}
      />
    </div>
  );
}

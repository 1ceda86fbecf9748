import type { DictationModelControls } from "../../../dictation/model-controls";
import { pushToast } from "../../../ui/toasts";
import { openDesktopCallSetup } from "../../../voice/call-setup/desktop-port";
import { closeCallSetup } from "../../../voice/call-setup/store";
import { coworkerReplyLocale } from "../../../voice/chat-adapters";
import type { VoiceModelControls } from "../../../voice/model-controls";

interface Callee {
  readonly chat: string;
  readonly coworkerId: string;
  readonly agent: string;
  readonly dictation: DictationModelControls;
  readonly voice: VoiceModelControls;
  /** The chat is still open. */
  readonly isShown: () => boolean;
  readonly start: () => void;
  /** Begins another call, also after the chat was left. */
  readonly again: () => void;
}

/** Starts the call once the coworker can hear and speak. Gives what to do when the chat goes away before. */
export async function setUpCall(callee: Callee): Promise<() => void> {
  const { chat, agent, isShown, start, again } = callee;
  await openDesktopCallSetup({
    chat,
    profile: coworkerReplyLocale(callee.coworkerId),
    target: () => (isShown() ? callee : null),
    start() {
      if (!document.hidden) return start();
      // Nobody is there to talk.
      const action = { label: "brainstorm.voice.turnOn", values: { agent }, onClick: again } as const;
      pushToast({ tone: "success", title: { key: "call.setup.ready" }, action });
    },
    callFromToast: again,
  });
  return () => closeCallSetup(chat);
}

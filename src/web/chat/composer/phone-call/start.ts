import type { VoiceLocale } from "@mivo/shared/voice/contract";
import { replyLocale } from "@mivo/shared/voice/spoken-text";
import { getTextLocale } from "../../../i18n/store";
import { type CallSetupRefusal, openCallSetup } from "../../../voice/call-setup/store";
import { coworkerReplyLocale } from "../../../voice/chat-adapters";
import type { PhoneHost } from "../../../voice/phone-call/host";
import { openChatWithIntent } from "../../delivery/open-intent";

export interface CalledChat {
  readonly id: string;
  /** The coworker's name. */
  readonly agent: string;
  readonly coworkerId: string;
}

interface StartOptions {
  readonly chat: CalledChat;
  readonly setup: NonNullable<PhoneHost["phoneSetup"]>;
  /** The same chat is still open and can be called. */
  readonly current: () => boolean;
  readonly start: (locale: VoiceLocale) => void;
  readonly unavailable: (reason: CallSetupRefusal) => void;
  readonly offline: () => void;
}

/** Has the computer get ready for a call in the coworker's language, and starts it then. */
export async function startPhoneVoiceCall(options: StartOptions): Promise<void> {
  const { chat, setup, current, start, unavailable, offline } = options;
  const profile = await coworkerReplyLocale(chat.coworkerId);
  if (!current()) return;
  const locale = replyLocale("", profile, getTextLocale());
  const port = setup(chat.id, locale);
  if (!port) return offline();
  openCallSetup({
    chat: chat.id,
    agent: chat.agent,
    reply: locale,
    selection: locale,
    phone: true,
    port,
    unavailable,
    start: () => start(locale),
    callFromToast: () => openChatWithIntent(chat.id, false),
  });
}

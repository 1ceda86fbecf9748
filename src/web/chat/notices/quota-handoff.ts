import type { Chat } from "@mivo/shared/records/chat";
import { aiAppName } from "../../engines/apps/names";
import type { I18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";

/** Leads to the chat's choice of AI apps, where another one could do the work. */
export const chooseAppAction = (text: I18n["text"], onClick: () => void): BannerAction => ({
  label: text("chat.rateLimit.chooseApp"),
  track: "chat.rateLimit.chooseApp",
  variant: "secondary",
  onClick,
});

type WaitingChat = Pick<Chat, "archived" | "first_delivery_state" | "first_delivery_resets_at">;

/** When the first message goes out that waits for its AI app's quota; null where none does. */
const firstMessageResumesAt = (chat: WaitingChat | null): number | null =>
  (chat?.first_delivery_state === "quota" && !chat.archived && chat.first_delivery_resets_at) || null;

export interface HeldFirstMessage {
  readonly key: string;
  /** Why it waits. */
  readonly note: string;
}

/** The first message that waits for its AI app's quota, and can be taken back. */
export function heldFirstMessage(
  text: I18n["text"],
  chat: (WaitingChat & Pick<Chat, "pending_first_message_key">) | null,
  engine: string,
): HeldFirstMessage | null {
  const key = chat?.pending_first_message_key;
  if (key === undefined || firstMessageResumesAt(chat) === null) return null;
  return { key, note: text("chat.steering.reasonQuota", { engine: aiAppName(engine) }) };
}

interface WaitingFor {
  /** The coworker's name. */
  readonly agent: string;
  readonly engine: string;
  readonly chooseApp: (() => void) | null;
}

/** Says when the first message goes out that waits for its AI app's quota. */
export function limitResumeNotice(
  { text, formatTime, formatDate }: I18n,
  chat: WaitingChat | null,
  { agent, engine, chooseApp }: WaitingFor,
): BannerSpec | null {
  const resetsAt = firstMessageResumesAt(chat);
  if (resetsAt === null) return null;
  const reset = new Date(resetsAt);
  const values = { agent, time: formatTime(reset), date: formatDate(reset) };
  return {
    tone: "neutral",
    icon: "clock",
    title: text(
      isSameDay(reset, new Date()) ? "chat.limitResume.startAt" : "chat.limitResume.startOn",
      values,
    ),
    detail: text("chat.limitResume.startBody", { engine: aiAppName(engine) }),
    ...(chooseApp && { action: chooseAppAction(text, chooseApp) }),
  };
}

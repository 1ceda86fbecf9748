import type { BannerSpec } from "../../ui/banner-spec";

/**
 * All that a chat can have to say above its composer, the most important first: only that shows. First comes what became
 * of the chat and of the person's last message, then what the coworker's work came to, then what is good to know.
 */
const NOTICES = [
  /** The chat moves to another AI app, or could not. */
  "move",
  /** The first message waits for its AI app's quota. */
  "quota",
  /** The AI app refuses, and would again. */
  "refused",
  "policy",
  "signedOut",
  /** Mivo reconnects only once the person has saved or given up what they edit. */
  "unsaved",
  /** A message or an answer did not get through. */
  "failure",
  "usageLimit",
  "engineError",
  "desktop",
  "tools",
  "leftOut",
  "summary",
  /** The session stopped, or has too many messages waiting. */
  "state",
  /** The history could not be read. */
  "history",
  /** The chat's limits are not ready. */
  "limits",
] as const;

type NoticeKind = (typeof NOTICES)[number];

/** Whoever adds a kind has to say here where it stands, and when there is one. */
export type ChatNotices = Readonly<Record<NoticeKind, BannerSpec | null>>;

export const NO_NOTICES = Object.fromEntries(NOTICES.map((kind) => [kind, null])) as Record<NoticeKind, null>;

interface ChosenNotice {
  readonly kind: NoticeKind;
  readonly banner: BannerSpec;
}

/** A chat that has not begun yet has only some of them to say. */
export function firstNotice(notices: Partial<ChatNotices>): ChosenNotice | null {
  for (const kind of NOTICES) {
    const banner = notices[kind];
    if (banner) return { kind, banner };
  }
  return null;
}

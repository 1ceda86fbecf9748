/** Puts what stands between the messages in line with a coworker's words. */
export const BESIDE_AVATAR_CLASS = "pl-[calc(var(--spacing-avatar-md)+var(--spacing-space-10))]";

export const USER_BUBBLE_CLASS =
  "wrap-anywhere min-w-0 max-w-full rounded-bubble rounded-br-xs px-space-14 py-space-10";

/** A word on what stands above it, with what can be done about it. */
export const NOTE_CLASS = "flex flex-wrap items-baseline gap-x-space-8 text-caption text-secondary";
export const UNDER_MESSAGE_CLASS = `${NOTE_CLASS} -mt-space-12 justify-end self-end text-right`;

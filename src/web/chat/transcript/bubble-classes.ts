/** Puts what stands between the messages in line with a coworker's words. */
export const BESIDE_AVATAR_CLASS = "pl-[calc(var(--spacing-avatar-md)+var(--spacing-space-10))]";

export const USER_BUBBLE_CLASS =
  "wrap-anywhere min-w-0 max-w-full rounded-bubble rounded-br-xs px-space-14 py-space-10";

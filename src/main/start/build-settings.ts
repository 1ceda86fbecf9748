/** What each build of Mivo settles for itself. */
export const buildSettings = {
  /** Reversed domain that the platform's application ids begin with. */
  appIdPrefix: "local.mivo",
} as const;

/**
 * Labels the download of the desktop app with a single English string.
 */
export const EN_DESKTOP_ONLY = {
  "desktopOnly.download": "Download Mivo",
} as const;

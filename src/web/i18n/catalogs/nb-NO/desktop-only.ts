/*
 * Supplies the Norwegian label for the link or button that downloads Mivo.
 */
import type { EN_DESKTOP_ONLY } from "../en/desktop-only";
import type { Translation } from "../join";

export const NB_DESKTOP_ONLY: Translation<typeof EN_DESKTOP_ONLY> = {
  "desktopOnly.download": "Last ned Mivo",
};

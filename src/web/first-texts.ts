import { installLanguage } from "./i18n/language";

/** Asked for before the rest of the page's code runs, and read meanwhile. */
export const firstTexts = installLanguage(window, localStorage);

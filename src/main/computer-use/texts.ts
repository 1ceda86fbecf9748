import type { Locale } from "@mivo/shared/i18n/locales";
import { MAIN_MESSAGES, type MainMessageKey } from "../app/messages";

type ComputerUseKey = Extract<
  MainMessageKey,
  `chat.computerUse.${string}` | `chat.computerUseRestart.${string}` | `chat.browserAccess.${string}`
>;

export type ComputerUseTexts = (key: ComputerUseKey) => string;

/** The texts of computer use in the language that the person last began a chat in. */
export const computerUseTexts =
  (locale: () => Locale): ComputerUseTexts =>
  (key) =>
    MAIN_MESSAGES[locale()][key];

import type { Locale } from "@mivo/shared/i18n/locales";
import { INSTRUCTION_MESSAGES } from "@mivo/shared/i18n/messages/instructions";
import { NATIVE_MESSAGES } from "@mivo/shared/i18n/messages/native";
import { SIGN_IN_PAGE_MESSAGES } from "@mivo/shared/i18n/messages/sign-in-page";
import { NOTIFICATION_MESSAGES } from "./notifications";
import { SCHEDULE_MESSAGES } from "./schedule";

// The texts that a module needs in all languages at once: their tables hold them side by side.

const MODULE_TABLES = [
  NATIVE_MESSAGES,
  NOTIFICATION_MESSAGES,
  SCHEDULE_MESSAGES,
  INSTRUCTION_MESSAGES,
  SIGN_IN_PAGE_MESSAGES,
];

export const moduleTexts = <Language extends Locale>(locale: Language) =>
  MODULE_TABLES.map((table): (typeof MODULE_TABLES)[number][Language] => table[locale]);

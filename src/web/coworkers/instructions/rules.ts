import { LANGUAGE_NAMES } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import { withReplyLanguage } from "@mivo/shared/runtime/protocol/message-markers";
import { getTextLocale } from "../../i18n/store";

/** For messages that Mivo writes to a coworker in the person's name. */
export const withLanguageRule = (prompt: string): string =>
  withReplyLanguage(prompt, LANGUAGE_NAMES[getTextLocale()]);

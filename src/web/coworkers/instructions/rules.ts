import type { PersonSide } from "@mivo/shared/coworkers/instructions/assemble";
import { LANGUAGE_NAMES } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import { runtimePort } from "@mivo/shared/runtime/calling/port";
import { withReplyLanguage } from "@mivo/shared/runtime/protocol/message-markers";
import { featureOff } from "../../device/bridge";
import { getTextLocale } from "../../i18n/store";

/** What instructions say of the person's side depends on this page. */
export const readPersonSide = (): PersonSide => ({
  locale: getTextLocale(),
  canChangeMode: !featureOff("engineSettings"),
  viewsAvailable: runtimePort().viewsAvailable(),
});

/** For messages that Mivo writes to a coworker in the person's name. */
export const withLanguageRule = (prompt: string): string =>
  withReplyLanguage(prompt, LANGUAGE_NAMES[getTextLocale()]);

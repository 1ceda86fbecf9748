import { withLanguageRule } from "../coworkers/instructions/rules";
import type { I18n } from "../i18n/use-i18n";

/** What a coworker is told when the person runs one of its trained tasks. */
export const runNowPrompt = (text: I18n["text"], task: string): string =>
  withLanguageRule(text("skills.run.prompt", { task }));

/*
 * Collects the runtime's harnesses and the engines from the settings for scheduleBlockedText,
 * which words the reason.
 */
import { useI18n } from "../../i18n/use-i18n";
import { useRuntimeClient } from "../../stores/current-runtime";
import { useHarnesses } from "../../stores/harnesses";
import { useSettings } from "../../stores/records";
import { type ScheduledCoworker, scheduleBlockedText } from "../schedule-blocked";

/** Why the coworker's schedules will not run; null where they will. */
export function useScheduleBlockedText(coworker: ScheduledCoworker): string | null {
  const { text } = useI18n();
  const client = useRuntimeClient();
  const { harnesses, loaded } = useHarnesses();
  const { engines } = useSettings();
  // Stays silent while a connected runtime has not loaded its harnesses; without a client it goes
  // on and passes that absence along.
  if (client && !loaded) return null;
  return scheduleBlockedText(text, coworker, client && { harnesses, selected: engines });
}

import type { ComputerUseRequest } from "@mivo/shared/bridge/computer-use";
import { LOCALES, type Locale } from "@mivo/shared/i18n/locales";
import { reportHandledError } from "@mivo/shared/report/handled";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { z } from "zod";

/** Fired on the window when a chat may have to say that its coworker now uses the computer. */
export const COMPUTER_USE_NOTICE_EVENT = "mivo:computer-use-notice";

const StartedSessionSchema = z.object({ session_id: SessionIdSchema });

/** Only the desktop's own bridge leads to the computer that the person sits at. */
const ask = async (request: ComputerUseRequest): Promise<unknown> => window.mivo?.computerUse?.(request);

/** Gets computer use ready before a session starts; false where it cannot be had. */
export async function prepareComputerUse(): Promise<boolean> {
  if (!window.mivo?.computerUse) return false;
  try {
    return z.boolean().parse(await ask({ action: "prepare", locale: documentLocale() }));
  } catch (error) {
    reportHandledError(error, { site: "computer-use.prepare" });
    return false;
  }
}

/** Remembers which session the person let use the computer. Fails only for a reply that names no session. */
export async function rememberComputerUse(startReply: unknown): Promise<void> {
  const { session_id: sessionId } = StartedSessionSchema.parse(startReply);
  try {
    await ask({ action: "remember", sessionId });
  } catch (error) {
    reportHandledError(error, { site: "computer-use.remember" });
  }
  window.dispatchEvent(new Event(COMPUTER_USE_NOTICE_EVENT));
}

/** The session whose notice is due, or null. Fails when the main process does or gives no session. */
export async function readComputerUseNotice(): Promise<string | null> {
  return SessionIdSchema.nullable().parse((await ask({ action: "notice" })) ?? null);
}

function documentLocale(): Locale {
  return LOCALES.find((locale) => locale === document.documentElement.lang) ?? "en";
}

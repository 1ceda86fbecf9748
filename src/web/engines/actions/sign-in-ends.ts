/*
 * Settles how a sign-in ended, records it and words the toast for it. A result is first reduced to
 * one end: a cancel, a reason the app gave, or one read from the output. That end goes into the
 * activity record and then picks the text the person sees. Output reaches the log only after its
 * secrets were taken out.
 */
import type { EngineResult } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { recordActivity } from "@mivo/shared/report/activity";
import { breadcrumbTime, type SignInEnd } from "@mivo/shared/report/breadcrumbs";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { logLine } from "../../report/crash";
import { pushToast, showErrorToast } from "../../ui/toasts";
import { AI_APP_CATALOG } from "../apps/names";
import { isAntigravityRefusal, SIGN_IN_TIMEOUT_PATTERN } from "./antigravity-sign-in";
import { withoutSignInSecrets } from "./sign-in-output";

// How sign-ins to AI apps end: what the log keeps of it, and what the person is told.

const HOUR_MS = 3_600_000;

/** Why a command ended that did not sign the person in. */
export function signInEndReason(output: string, exitCode: number | null): SignInEnd {
  // Without an exit code the output isn't looked at, so even a timeout message gives "not_run".
  if (exitCode === null) return "not_run";
  return SIGN_IN_TIMEOUT_PATTERN.test(output) ? "timeout" : "exited";
}

export function logEngineSignInEnd(
  engine: EngineId,
  end: SignInEnd,
  startedAt: number,
  exitCode: number | null = null,
): void {
  const now = Date.now();
  // Keeps the time between zero and one hour. A clock set back gives 0, and a sign-in left open
  // for two hours counts as 3,600,000 ms.
  const elapsed_ms = Math.min(Math.max(now - startedAt, 0), HOUR_MS);
  // A null, negative or fractional exit code is left out of the record, though the log line below
  // prints any code that isn't null.
  const hasCode = exitCode !== null && Number.isInteger(exitCode) && exitCode >= 0;
  const data = { engine, end, elapsed_ms, ...(hasCode && { exit_code: exitCode }) };
  recordActivity({ timestamp: breadcrumbTime(now), category: "engines.signIn", data });
  // An expired sign-in is recorded as activity but gets no log line.
  if (end === "expired") return;
  const code = exitCode === null ? "" : ` (exit code ${exitCode})`;
  logLine(`Mivo: ${engine} sign-in ended: ${end}${code} after ${Math.round(elapsed_ms / 1000)} s`);
}

/** Why it failed, where the app itself could say. */
function toldEnd(result: EngineResult): SignInEnd | null {
  if (result.ok) return null;
  return result.error === "expired" || isAntigravityRefusal(result.error) ? result.error : null;
}

/** Works out why a sign-in failed, and notes it. */
export function finishEngineSignIn(
  engine: EngineId,
  result: EngineResult,
  output: string,
  startedAt: number,
  cancelled: boolean,
): SignInEnd {
  const exitCode = result.ok ? result.code : null;
  const told = toldEnd(result);
  // A cancel outranks what the app told, and that outranks a guess from the output. A result with
  // code 1 tells nothing, so output that matches the timeout pattern gives "timeout" and other
  // output "exited".
  const end = cancelled ? "cancelled" : (told ?? signInEndReason(output, exitCode));
  logEngineSignInEnd(engine, end, startedAt, exitCode);
  if (told === null && output !== "")
    logLine(`Mivo: ${engine} sign-in did not finish: ${withoutSignInSecrets(output)}`);
  return end;
}

/**
 * Ends missing here fall back to the general detail. Both refusals of a code share one text, and
 * the toast below is chosen by that text.
 */
const FAILURE_DETAILS: Readonly<Partial<Record<SignInEnd, MessageKey>>> = {
  invalid_grant: "engines.signIn.codeRefusedDetail",
  malformed_auth_code: "engines.signIn.codeRefusedDetail",
  reconnected: "engines.signIn.endedReconnect",
  timeout: "engines.signIn.endedTimeout",
};

const engineValues = (engine: EngineId) => ({ engine: AI_APP_CATALOG[engine].name });

export const toastEngineSignedIn = (engine: EngineId): number =>
  pushToast({
    tone: "success",
    title: { key: "engines.signIn.done", values: engineValues(engine) },
    detail: { key: "engines.signIn.doneDetail" },
  });

/** Tells of a sign-in that failed. `startAgain` is what the toast offers. */
export function toastEngineSignInFailed(engine: EngineId, startAgain: () => void, end?: SignInEnd): void {
  const values = engineValues(engine);
  // Running out of time is shown as information, and `startAgain` isn't offered.
  if (end === "expired") {
    const detail = { key: "engines.signIn.expiredDetail" } as const;
    pushToast({ tone: "info", title: { key: "engines.signIn.expired", values }, detail });
    return;
  }
  const detail = (end && FAILURE_DETAILS[end]) ?? "engines.signIn.failedDetail";
  const title = { key: "engines.signIn.failed", values } as const;
  // A refused code gets a toast built here, because its button is labelled as starting again.
  if (detail !== "engines.signIn.codeRefusedDetail")
    showErrorToast(title, { detail: { key: detail }, retry: startAgain });
  else
    pushToast({
      tone: "error",
      title,
      detail: { key: detail },
      report: true,
      action: { label: "engines.signIn.startAgain", onClick: startAgain },
    });
}

import type { FeedbackRequest } from "@mivo/shared/report/telemetry";
import { RuntimeErrorCodeSchema } from "@mivo/shared/runtime/protocol/error-codes";
import type { I18n } from "../../i18n/use-i18n";
import { reportScreenContext } from "../context";
import type { ReportDialogState } from "../dialog-state";

export const REPORT_TEXT_LIMIT = 4000;
const PREFILL_CLIP = 300;

const clipPrefill = (text: string): string =>
  text.length > PREFILL_CLIP ? `${text.slice(0, PREFILL_CLIP)}…` : text;

/** What the report begins with; the person goes on below it. */
export function prefillText(text: I18n["text"], { prefill, where }: ReportDialogState): string {
  if (!prefill) return "";
  const [title, code] = [clipPrefill(prefill.title), clipPrefill(prefill.code)];
  return `${text("report.prefill", { title, code, where })}\n\n`;
}

/** The person's words with what is known of the failure; null as long as there are none. */
export function feedbackMessage(words: string, dialog: ReportDialogState): FeedbackRequest | null {
  const description = words.trim();
  if (description === "") return null;
  const { prefill, where, reportKind } = dialog;
  const runtimeCode = RuntimeErrorCodeSchema.safeParse(prefill?.code).data;
  return {
    type: "feedback",
    description,
    context: reportScreenContext(where),
    ...(reportKind === "feedback" && { report_kind: reportKind }),
    ...(runtimeCode && { runtime_code: runtimeCode }),
    ...(prefill?.activity && { voice_failure: prefill.activity }),
    ...prefill?.sessionFailure,
  };
}

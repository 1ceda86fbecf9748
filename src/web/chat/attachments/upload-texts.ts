/*
 * Turns the state of an attachment's upload into words for the composer. attachmentStateKey
 * returns finished text, since it gets the translator, whereas attachmentFailureKey returns a
 * message key with its values and leaves the translation to its caller. The two tables are checked
 * against UploadRefusal, so a refusal added there does not compile until it has both a wording and
 * an action, or null for none.
 */
import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import { ATTACHMENT_UPLOAD_MAX_BYTES } from "@mivo/shared/runtime/protocol/attachments";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { formatCount, formatFileSize } from "../../i18n/size";
import type { I18n } from "../../i18n/use-i18n";
import type { Upload, UploadRefusal } from "./upload-queue";

/** How a file on its way stands. */
export function attachmentStateKey(
  { file, state, sent }: Pick<Upload, "file" | "state" | "sent">,
  text: I18n["text"],
  locale: string,
): string {
  // A state that is not a string carries a refusal. A file that is too large also gets its exact
  // count of bytes after the dot; other refusals read plainly as not ready.
  if (typeof state !== "string") {
    const bytes = formatCount(file.size, locale);
    const isTooLarge = state.refused === "tooLarge";
    const notReady = text("composer.attach.notReady");
    return isTooLarge ? `${notReady} · ${text("composer.attach.exactSize", { bytes })}` : notReady;
  }
  // The remaining string states are themselves the end of a message key, so a new state needs its
  // own entry in the catalog.
  if (state !== "uploading" && state !== "reconnecting") return text(`composer.attach.${state}`);
  // Without an amount there is no progress to tell, not even while reconnecting. A sent of 0 is an
  // amount and goes on to the progress text.
  if (sent === undefined) return text("composer.attach.uploading");
  return text(state === "uploading" ? "composer.attach.progress" : "composer.attach.reconnecting", {
    done: formatFileSize(sent, locale),
    total: formatFileSize(file.size, locale),
  });
}

const FAILURES = {
  failed: "composer.attach.uploadFailed",
  diskFull: "composer.attach.diskFull",
  lost: "composer.attach.reselect",
  empty: "composer.attach.empty",
  gone: "composer.attach.gone",
  expired: "composer.attach.expired",
  wrongType: "composer.attach.wrongType",
  typeMismatch: "composer.attach.typeMismatch",
  heic: "composer.attach.heicUnsupported",
  tooLarge: "composer.attach.tooLargeDesktop",
  tooMany: "composer.attach.tooMany",
} as const satisfies Readonly<Record<UploadRefusal, MessageKey>>;

/** Why a file cannot go with the message. */
export function attachmentFailureKey(
  { file: { name }, limit = 0 }: Pick<Upload, "file" | "limit">,
  refusal: UploadRefusal,
  locale: string,
): { readonly key: MessageKey; readonly values: MessageArguments } {
  if (refusal !== "tooLarge") return { key: FAILURES[refusal], values: { name } };
  // At the general maximum the message takes no values. Any other limit is told twice, as a file
  // size and as a count of bytes.
  if (limit === ATTACHMENT_UPLOAD_MAX_BYTES) return { key: "composer.attach.tooLargeUpload", values: {} };
  const values = { limit: formatFileSize(limit, locale), bytes: formatCount(limit, locale) };
  return { key: FAILURES.tooLarge, values };
}

/** What helps against it, besides leaving the file out. */
export const FAILURE_ACTIONS = {
  failed: "composer.attach.retry",
  diskFull: "composer.attach.retry",
  lost: "composer.attach.chooseAgain",
  gone: "composer.attach.chooseAgain",
  expired: "composer.attach.chooseAgain",
  empty: "composer.attach.choose",
  wrongType: "composer.attach.choose",
  typeMismatch: "composer.attach.choose",
  heic: "composer.attach.choose",
  tooLarge: "composer.attach.choose",
  tooMany: null,
} as const satisfies Readonly<Record<UploadRefusal, MessageKey | null>>;

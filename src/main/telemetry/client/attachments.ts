import type { Attachment } from "@sentry/core";
import { MAIN_OPTIONS, scrubReportText, scrubReportValue, type TextScrub } from "./privacy";

/** A file as it may leave with an event. */
export interface SafeAttachment extends Attachment {
  readonly data: Uint8Array;
}

const TEXT_TYPE = /^(?:text\/|application\/json(?:;|$))/;

/** Scrubs what is text; a picture stays as it is. */
export function scrubAttachment(attachment: Attachment, scrub: TextScrub): SafeAttachment {
  const { filename, data, contentType = "" } = attachment;
  const safe = {
    filename: scrubReportText(filename, scrub),
    ...(contentType !== "" && { contentType }),
  };
  if (typeof data !== "string" && !TEXT_TYPE.test(contentType)) return { ...safe, data };
  const text = typeof data === "string" ? data : new TextDecoder().decode(data);
  const scrubbed = contentType === "application/json" ? scrubJson(text, scrub) : scrubReportText(text, scrub);
  return { ...safe, data: new TextEncoder().encode(scrubbed) };
}

function scrubJson(text: string, scrub: TextScrub): string {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return scrubReportText(text, scrub);
  }
  return JSON.stringify(scrubReportValue(value, scrub, MAIN_OPTIONS));
}

import { CREDENTIAL_NAME, isMeasure } from "./credential-names";
import { AFTER_ESCAPE, jsonValueEnd, replaceValues } from "./value-end";

/** A credential's header with its value, written out in a line of text. */
export const INLINE_CREDENTIAL_HEADER = new RegExp(
  String.raw`(?:(?<![\w-])|${AFTER_ESCAPE})(?:authorization|proxy[-_]?authorization|cookies?|set[-_]?cookie)\s*:\s*[^\r\n]+`,
  "gi",
);

/** The name of a field, or the first of the two items of a header, up to the value. */
const CREDENTIAL_KEY = new RegExp(
  `["']([\\w-]*${CREDENTIAL_NAME})(\\\\*)["']\\s*[:,]\\s*(?:\\\\+[nrt]\\s*)*`,
  "gi",
);

/** Hides what stands under a credential's name in serialized JSON, also in JSON inside a JSON string. */
export const scrubSerializedHeaders = (text: string): string =>
  replaceValues(
    text,
    CREDENTIAL_KEY,
    (_, start, [, , escapes = ""]) => jsonValueEnd(text, start, escapes.length),
    ([key, name = "", escapes], value) =>
      isMeasure(name, value) ? undefined : `${key}${escapes}"‹secret›${escapes}"`,
  );

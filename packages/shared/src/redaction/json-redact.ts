import type { JsonValue } from "../values/json";
import { CREDENTIAL_NAME } from "./credential-names";
import { isEnvironmentSelector } from "./credential-policy";
import { applyRedactionRules } from "./report-redact";
import { applyEdits, type Edit, markerIn, redactionEdits } from "./text-edits";

/**
 * Writes a JSON value out with every text scrubbed and its structure kept. The written text is scrubbed as a whole too:
 * some secrets only show beside their neighbours, and are then hidden where they stand in the value.
 */
export function redactJsonText(value: unknown, scrub: (text: string) => string): string {
  const text = JSON.stringify(value, null, 2) ?? "null";
  const edits = redactionEdits(text, scrub(text));
  // The keys of records repeat.
  const scrubbed = new Map<string, string>();
  let written = 0;
  let passed = 0;

  /** The next scalar of the text: where it stands, and the edits that touch it. */
  const next = (scalar: string | number | boolean | null) => {
    const token = JSON.stringify(scalar);
    const start = text.indexOf(token, written);
    const end = start + token.length;
    written = end;
    while ((edits[passed]?.end ?? Number.POSITIVE_INFINITY) <= start) passed++;
    let count = passed;
    while ((edits[count]?.start ?? Number.POSITIVE_INFINITY) < end) count++;
    return { token, start, touching: edits.slice(passed, count) };
  };

  const redactJsonString = (decoded: string): string => {
    const { token, start, touching } = next(decoded);
    const own = scrubbed.get(decoded) ?? scrub(applyRedactionRules(decoded, true));
    scrubbed.set(decoded, own);
    const inherited = decodedEdits(token.slice(1, -1), start + 1, touching);
    if (inherited.length === 0) return own;
    const all = [...redactionEdits(decoded, own), ...inherited];
    return applyEdits(
      decoded,
      all.sort((a, b) => a.start - b.start),
    );
  };

  const redact = (json: JsonValue): JsonValue => {
    if (typeof json === "string") return redactJsonString(json);
    if (typeof json !== "object" || json === null) {
      const [edit] = next(json).touching;
      return edit === undefined ? json : markerIn(edit.text);
    }
    if (isList(json)) return json.map(redact);
    const entries = Object.entries(json).map(([key, entry]) => {
      const shownKey = redactJsonString(key);
      return [shownKey, redactJsonField(key, redact(entry))];
    });
    return Object.fromEntries(entries);
  };
  return JSON.stringify(redact(JSON.parse(text)), null, 2);
}

const isList = (json: JsonValue): json is readonly JsonValue[] => Array.isArray(json);

/** Carries edits of a written string over to the text that it holds, in which an escape is one character. */
function decodedEdits(inside: string, offset: number, edits: readonly Edit[]): readonly Edit[] {
  if (edits.length === 0) return [];
  const decodedAt = decodedPositions(inside);
  return edits.flatMap((edit) => {
    const start = Math.max(edit.start - offset, 0);
    const end = Math.min(edit.end - offset, inside.length);
    return start < end
      ? [{ start: decodedAt(start), end: decodedAt(end - 1) + 1, text: markerIn(edit.text) }]
      : [];
  });
}

function decodedPositions(inside: string): (position: number) => number {
  if (!inside.includes("\\")) return (position) => position;
  const positions = new Uint32Array(inside.length);
  let decoded = 0;
  for (let at = 0; at < inside.length; decoded++) {
    const length = inside[at] !== "\\" ? 1 : inside[at + 1] === "u" ? 6 : 2;
    positions.fill(decoded, at, at + length);
    at += length;
  }
  return (position) => positions[position] ?? 0;
}

const SECRET_JSON_FIELD = new RegExp(`^(?=[\\w-]*${CREDENTIAL_NAME})[\\w-]*$`, "i");

/** Rules that go by the name of a field alone. */
function redactJsonField(key: string, value: JsonValue): JsonValue {
  if (isEnvironmentSelector(key)) return value;
  const isHidden =
    /\bauthorization$/i.test(key) || (typeof value === "string" && SECRET_JSON_FIELD.test(key));
  return isHidden ? "[redacted]" : value;
}

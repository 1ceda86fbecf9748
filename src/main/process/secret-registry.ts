import { type JsonValue, JsonValueSchema } from "@mivo/shared/values/json";
import type { z } from "zod";
import { isObject, scrubJson } from "./scrub-json";

const MAX_DEPTH = 256;

/** Whether a value is plain JSON as it stands: nothing that would be lost or changed when written as text. */
export function isJsonSafe(value: unknown, depth: number): value is JsonValue {
  if (value === null || typeof value === "string" || typeof value === "boolean") return true;
  if (typeof value === "number") return Number.isFinite(value);
  if (typeof value !== "object" || depth > MAX_DEPTH) return false;
  const prototype = Object.getPrototypeOf(value);
  if (!Array.isArray(value) && prototype !== Object.prototype && prototype !== null) return false;
  // The iterator of an array also gives its holes, which JSON does not have.
  const members: Iterable<unknown> = Array.isArray(value) ? value : Object.values(value);
  for (const member of members) if (!isJsonSafe(member, depth + 1)) return false;
  return true;
}

const markerOf = (label: string) => `‹secret ${label}›`;

/** Tokens of the Runtime's learning hooks are secrets wherever they stand, remembered or not. */
const HOOK_TOKEN = "mvh_[A-Za-z0-9_-]{43}";
const HOOK_TOKEN_LENGTH = 47;
const HOOK_TOKEN_START = /^(?:m|mv|mvh|mvh_[A-Za-z0-9_-]{0,42})$/;
const HOOK_MARKER = markerOf("learning_hook");

export interface SecretSnapshot {
  readonly values: readonly (readonly [text: string, label: string])[];
  readonly markers: readonly string[];
}

/** Scrubs a text that arrives in chunks. Another id than before starts another text. */
type StreamScrubber = (id: unknown, chunk: string, final?: boolean) => string;

/** Remembers secret values under labels and puts a marker wherever one stands. */
export class SecretRegistry {
  #labels = new Map<string, string>();
  #markers = new Set<string>();
  #longestFirst: readonly string[] = [];
  #pattern = secretPattern([], []);
  #redacted = new WeakSet<object>();

  snapshot(): SecretSnapshot {
    return { values: [...this.#labels], markers: [...this.#markers] };
  }

  restore({ values, markers }: SecretSnapshot): void {
    this.#labels = new Map(values);
    this.#markers = new Set(markers);
    this.#redacted = new WeakSet();
    this.#compile();
  }

  remember(label: string, value: string): void {
    if (!value) return;
    this.#markers.add(markerOf(label));
    // Inside JSON text a secret with quotes or backslashes looks different.
    for (const form of [value, JSON.stringify(value).slice(1, -1)]) {
      if (this.#labels.has(form)) continue;
      this.#labels.set(form, label);
      this.#redacted = new WeakSet();
    }
    this.#compile();
  }

  /** Notes that an object was scrubbed; forgotten as soon as there is a new secret to look for. */
  markRedacted(value: unknown): void {
    if (isObject(value)) this.#redacted.add(value);
  }

  isRedacted(value: unknown): boolean {
    return isObject(value) && this.#redacted.has(value);
  }

  text(input: string): string {
    return input.replace(new RegExp(HOOK_TOKEN, "g"), HOOK_MARKER).replace(this.#pattern, this.#marked);
  }

  /** A scrubbed copy. The declared shape of the value tells which texts are no one's secret. */
  json(value: unknown, shape?: z.core.$ZodType): unknown {
    return scrubJson(value, shape, (text) => this.text(text));
  }

  /** Like `json`, for values that JSON cannot carry as they are. */
  serialized(value: unknown, shape?: z.core.$ZodType): unknown {
    if (isJsonSafe(value, 0)) return this.json(value, shape);
    return this.json(JsonValueSchema.parse(JSON.parse(JSON.stringify(value) ?? "null")), shape);
  }

  /** Holds back the end of a chunk for as long as it could be the beginning of a secret. */
  stream(): StreamScrubber {
    let current: unknown;
    let held = "";
    return (id, chunk, final = false) => {
      const text = id === current ? held + chunk : chunk;
      current = id;
      let output = "";
      for (let at = 0; ; ) {
        this.#pattern.lastIndex = at;
        const found = this.#pattern.exec(text);
        const isMarker = found?.[1] !== undefined;
        const plainEnd = found?.index ?? text.length;
        const open = final ? undefined : this.#openEnd(text, at, isMarker ? plainEnd : plainEnd + 1);
        output += text.slice(at, open ?? plainEnd);
        if (open !== undefined || !found) {
          held = text.slice(open ?? text.length);
          return output;
        }
        output += this.#marked(found[0], found[1], found[2]);
        at = plainEnd + found[0].length;
      }
    };
  }

  /** The first place from which the rest of the text could still grow into a secret. */
  #openEnd(text: string, from: number, to: number): number | undefined {
    const longest = Math.max(HOOK_TOKEN_LENGTH, this.#longestFirst[0]?.length ?? 0);
    for (let at = Math.max(from, text.length - longest + 1); at < Math.min(to, text.length); at++) {
      const rest = text.slice(at);
      const grows = (secret: string) => secret.length > rest.length && secret.startsWith(rest);
      if (HOOK_TOKEN_START.test(rest) || this.#longestFirst.some(grows)) return at;
    }
    return undefined;
  }

  /** What stands in place of a match of the pattern; a marker stays as it is. */
  #marked = (match: string, marker?: string, hookToken?: string): string =>
    marker ?? (hookToken ? HOOK_MARKER : markerOf(this.#labels.get(match) ?? ""));

  #compile(): void {
    this.#longestFirst = [...this.#labels.keys()].sort((a, b) => b.length - a.length);
    this.#pattern = secretPattern([...this.#markers], this.#longestFirst);
  }
}

/** Finds markers, which are never scrubbed again, then hook tokens, then secrets, the longest first. */
function secretPattern(markers: readonly string[], secrets: readonly string[]): RegExp {
  const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  const known = [HOOK_MARKER, ...markers].map(literal).join("|");
  return new RegExp([`(${known})`, `(${HOOK_TOKEN})`, ...secrets.map(literal)].join("|"), "g");
}

/** The secrets that this process knows. */
export const mainSecrets = new SecretRegistry();

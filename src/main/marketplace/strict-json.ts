import { decodeUtf8 } from "@mivo/shared/values/utf8";

/** Reads JSON and refuses what a second reader could understand differently: names that come twice in an object,
 * and texts that are no valid Unicode. */
export function decodeStrictJson(bytes: Uint8Array): unknown {
  const text = decodeUtf8(bytes);
  const value: unknown = JSON.parse(text);
  checkStrings(text);
  return value;
}

/** One open object or array of the text; an array has no names. */
interface Level {
  readonly names: Set<string> | undefined;
  isName: boolean;
}

/** Walks through the texts of well-formed JSON. */
function checkStrings(json: string): void {
  const levels: Level[] = [];
  for (let at = 0; at < json.length; at++) {
    const level = levels.at(-1);
    switch (json[at]) {
      case "{":
        levels.push({ names: new Set(), isName: true });
        break;
      case "[":
        levels.push({ names: undefined, isName: false });
        break;
      case "}":
      case "]":
        levels.pop();
        break;
      case ",":
        if (level) level.isName = level.names !== undefined;
        break;
      case ":":
        if (level) level.isName = false;
        break;
      case '"': {
        const end = endOfString(json, at);
        const isName = level?.isName === true;
        const hasEscape = json.slice(at, end).includes("\\");
        // Without escapes the bytes themselves have been checked.
        const text = hasEscape || isName ? String(JSON.parse(json.slice(at, end))) : "";
        if (hasEscape && /\p{Surrogate}/u.test(text)) throw new SyntaxError("Text with a lone surrogate");
        if (isName && level?.names?.has(text)) throw new SyntaxError("Name that comes twice");
        if (isName) level?.names?.add(text);
        at = end - 1;
      }
    }
  }
}

/** The place after the closing quote. */
function endOfString(json: string, start: number): number {
  for (let end = json.indexOf('"', start + 1); ; end = json.indexOf('"', end + 1)) {
    let backslashes = 0;
    while (json[end - 1 - backslashes] === "\\") backslashes += 1;
    if (backslashes % 2 === 0) return end + 1;
  }
}

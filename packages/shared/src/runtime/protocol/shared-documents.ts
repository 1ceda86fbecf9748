// Files, folders and links that do not travel as attachments are named in a block at the end of the message,
// one "- " line each, so that the coworker can open them by path or address.

export const SHARED_DOCUMENTS_LINE = "I am sharing these documents with you:";
export const SHARED_DOCUMENTS_START = `<shared_documents>\n${SHARED_DOCUMENTS_LINE}\n`;
export const SHARED_DOCUMENTS_END = "\n</shared_documents>";

export interface SharedDocuments {
  /** The message without the block. */
  readonly text: string;
  readonly targets: readonly string[];
}

/** Reads a block at the end of the text that begins with `marker` and ends with `suffix`. */
export function parseSharedDocumentsBlock(text: string, marker: string, suffix = ""): SharedDocuments | null {
  if (!text.endsWith(suffix)) return null;
  const gap = text.lastIndexOf(`\n\n${marker}`);
  const start = gap === -1 ? 0 : gap + 2;
  if (!text.startsWith(marker, start)) return null;
  const lines = text.slice(start + marker.length, text.length - suffix.length).split("\n");
  if (!lines.every((line) => line.startsWith("- ") && line.length > 2)) return null;
  return { text: text.slice(0, Math.max(gap, 0)), targets: lines.map((line) => line.slice(2)) };
}

/** Adds the block to a message; without targets the text stays as it is. */
export function appendSharedDocuments(text: string, targets: readonly string[]): string {
  if (targets.length === 0) return text;
  const lines = targets.map((target) => `- ${writeTarget(target)}`).join("\n");
  return `${text === "" ? "" : `${text}\n\n`}${SHARED_DOCUMENTS_START}${lines}${SHARED_DOCUMENTS_END}`;
}

const CLOSING_TAG = "</shared_documents>";

/** A target that could be taken for the block's own lines is written as a JSON text. */
function writeTarget(target: string): string {
  if (!/^"|[\r\n]/.test(target) && !target.includes(CLOSING_TAG)) return target;
  return JSON.stringify(target).replaceAll(CLOSING_TAG, `\\u003c${CLOSING_TAG.slice(1)}`);
}

function readTarget(line: string): string | null {
  if (!line.startsWith('"')) return line;
  try {
    return String(JSON.parse(line));
  } catch {
    return null;
  }
}

/** Reads back what `appendSharedDocuments` wrote; null for any other text. */
export function parseMessageMarkers(text: string): SharedDocuments | null {
  const block = parseSharedDocumentsBlock(text, SHARED_DOCUMENTS_START, SHARED_DOCUMENTS_END);
  if (block === null) return null;
  const targets = block.targets.map(readTarget).filter((target) => target !== null);
  return appendSharedDocuments(block.text, targets) === text ? { text: block.text, targets } : null;
}

/**
 * The person's own words of a sent message and the documents it names, in today's form or in that of earlier
 * versions, which kept no `personText`; null when it names none.
 */
export function matchMessageMarkers(
  text: string,
  attachments: readonly { readonly name?: string | undefined }[],
  personText?: string,
): SharedDocuments | null {
  if (personText === undefined) return matchPlainSharedDocuments(text, attachments);
  const read = parseMessageMarkers(text);
  return read?.text === personText ? read : null;
}

const PATH_OR_WEB_ADDRESS = /^(?:\/|[a-z]:[\\/]|\\\\|https?:\/\/)/i;

/**
 * Recognises the list without tags that earlier versions wrote. It is the app's own only when it names every
 * attachment of the message and nothing but absolute paths and web addresses beside them.
 */
export function matchPlainSharedDocuments(
  text: string,
  attachments: readonly { readonly name?: string | undefined }[],
): SharedDocuments | null {
  if (attachments.length === 0) return null;
  const block = parseSharedDocumentsBlock(text, `${SHARED_DOCUMENTS_LINE}\n`);
  if (block === null) return null;
  const others = [...block.targets];
  for (const { name = "" } of attachments) {
    const index = others.lastIndexOf(name);
    if (index === -1) return null;
    others.splice(index, 1);
  }
  return others.every((target) => PATH_OR_WEB_ADDRESS.test(target)) ? block : null;
}

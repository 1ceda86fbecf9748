import type { Nodes, Root } from "mdast";
import { readMarkdown } from "../values/markdown";
import { inOneLine } from "../values/one-line";
import { utf8Length } from "../values/utf8";
import { type VoiceLocale, VoiceLocaleSchema, voiceLocaleOf } from "./contract";

// What of a text is said aloud, in which pieces and in which language.

interface SpokenText {
  /** All that can be read aloud, a paragraph a line. */
  readonly prose: string;
  /** Its sentences that were not given yet; while the text still grows, only those that have ended. */
  readonly sentences: readonly string[];
  /** To be handed back with the same text once there is more of it. */
  readonly given: GivenText;
}

/** What is known of a text from the last look at it. */
export interface GivenText {
  /** The text before the block that was still growing, and its prose. */
  readonly settled: { readonly text: string; readonly prose: string };
  /** The prose up to where its sentences were given. */
  readonly prose: string;
}

const NOTHING_GIVEN: GivenText = { settled: { text: "", prose: "" }, prose: "" };

const ENDED = /[.!?…]["”’')\]]*$/;
/** A full stop that may as well belong to a number or an abbreviation. */
const MAY_GO_ON =
  /(?:\d|(?<!\p{L})(?:\p{L}|mrs?|ms|dr|prof|sra?|etc|vs|approx|kl|nr|ca|dvs|osv|tlf|f\.eks|pág))\.["”’')\]]*$/iu;

/** Markdown that is still being written down: from here on nobody knows yet what it becomes. */
const OPEN_MARKUP =
  /(?:`|(?<![\p{L}\p{N}])\*+(?=\S)|<(?:[a-z/!?]|$)|\[[^\]]*(?:$|\]$|\]\([^)]*$|\]\[[^\]]*$)).*$/iu;

/** After these a sentence goes on, whatever follows in the same line. */
const GOES_ON = /(?<!\p{L})(?:mrs?|ms|dr|prof|sra?|approx|kl|nr|ca|dvs|tlf|f\.eks|pág|vs)\.[^\S\n]*$/iu;

/** With what may be the beginning of a list, a paragraph reads as a heading until there is more of it. */
const MAYBE_LIST = /\n[ \t>]*(?:-+|=+)[ \t]*$/;

/** What notes and links refer to comes last, so that their marks are mere text until then. */
const NOTE_MARK = /\s*\[\^[^\]\s]+\]/g;
const REFERENCE = /(?<![\p{L}\p{N}\]])\[([^[\]]+)\]\[[^[\]]*\]/gu;

const HAS_WORDS = /[\p{L}\p{N}]/u;
const WORD = /[\p{L}\p{N}]+/gu;

let segmenter: Intl.Segmenter | undefined;

/**
 * What of a text can be said now. A text that still grows comes again and again: with what was given before, only its last
 * block is read anew.
 */
export function speakableSentences(text: string, final: boolean, given = NOTHING_GIVEN): SpokenText {
  const before = text.startsWith(given.settled.text) ? given.settled : NOTHING_GIVEN.settled;
  const written = text.slice(before.text.length);
  const root = readMarkdown(final ? written : written.replace(MAYBE_LIST, ""));
  const isOpen = !final && endsInParagraph(root);
  const read = paragraphs(root);
  if (isOpen) read.push(read.pop()?.replace(OPEN_MARKUP, "").trimEnd() ?? "");
  const prose = joinLines(before.prose, ...read);

  const start = endOfGiven(prose, given.prose);
  const all = sentencesOf(prose.slice(start)).flatMap(({ segment, end }) => {
    const sentence = segment.trim();
    return HAS_WORDS.test(sentence) ? [{ sentence, end: start + end }] : [];
  });
  const last = all.at(-1)?.sentence ?? "";
  if (isOpen && (!ENDED.test(last) || MAY_GO_ON.test(last))) all.pop();
  return {
    prose,
    sentences: all.map(({ sentence }) => sentence),
    given: { settled: settle(text, before, root), prose: prose.slice(0, all.at(-1)?.end ?? start) },
  };
}

function sentencesOf(prose: string) {
  segmenter ??= new Intl.Segmenter("und", { granularity: "sentence" });
  const sentences: { segment: string; end: number }[] = [];
  for (const { segment, index } of segmenter.segment(prose)) {
    const end = index + segment.length;
    const last = sentences.at(-1);
    if (last && GOES_ON.test(last.segment)) Object.assign(last, { segment: last.segment + segment, end });
    else sentences.push({ segment, end });
  }
  return sentences;
}

const joinLines = (...lines: readonly string[]) => lines.filter(Boolean).join("\n");

/** Moves on to the last block, or item of a list: whatever follows, those before it stay what they are. */
function settle(text: string, before: GivenText["settled"], { children }: Root): GivenText["settled"] {
  const blocks = children.flatMap((node): readonly Nodes[] =>
    node.type === "list" ? node.children : [node],
  );
  const offset = blocks.length > 1 ? blocks.at(-1)?.position?.start.offset : undefined;
  if (offset === undefined) return before;
  // An indented block begins with its indentation.
  const end = text.lastIndexOf("\n", before.text.length + offset - 1) + 1;
  return {
    text: text.slice(0, end),
    prose: joinLines(before.prose, ...blocks.slice(0, -1).flatMap(paragraphs)),
  };
}

/** Where the prose goes on. Markup that turned out to be something else has changed it, but not its words. */
function endOfGiven(prose: string, given: string): number {
  if (prose.startsWith(given)) return given.length;
  const words = given.match(WORD) ?? [];
  let end = 0;
  for (const { 0: word, index } of prose.matchAll(WORD)) {
    if (word !== words.shift()) break;
    end = index + word.length;
  }
  // The mark that ended the last sentence.
  return end + (/^[^\p{L}\p{N}\s]*/u.exec(prose.slice(end))?.[0].length ?? 0);
}

function endsInParagraph(node: Nodes): boolean {
  if (node.type === "paragraph") return true;
  const last = isRead(node) ? node.children.at(-1) : undefined;
  return last !== undefined && endsInParagraph(last);
}

/** What has paragraphs that are read aloud. */
const isRead = (node: Nodes) => node.type === "root" || node.type === "list" || node.type === "listItem";

function paragraphs(node: Nodes): string[] {
  if (isRead(node)) return node.children.flatMap(paragraphs);
  if (node.type !== "paragraph") return [];
  const text = inOneLine(node.children.map(inlineText).join(""))
    .replace(NOTE_MARK, "")
    .replace(REFERENCE, "$1");
  // A table's first line looks like this until its second one is there.
  return [text.startsWith("|") ? "" : text];
}

function inlineText(node: Nodes): string {
  switch (node.type) {
    case "text":
      return node.value;
    case "break":
      return " ";
    case "emphasis":
    case "strong":
    case "delete":
    case "link":
    case "linkReference":
      return node.children.map(inlineText).join("");
    default:
      return "";
  }
}

const PHONE_MESSAGE_BYTES = 4096;

/** Cuts a text into what fits into a message of a phone call each, after a blank where there is one. */
export function chunkPhoneReply(text: string): readonly string[] {
  const chunks: string[] = [];
  let start = 0;
  let bytes = 0;
  /** Just after the last white space, and the bytes of the chunk up to there. */
  let blank = { end: 0, bytes: 0 };
  let at = 0;
  for (const character of text) {
    const size = utf8Length(character);
    if (bytes + size > PHONE_MESSAGE_BYTES) {
      const isShort = bytes - blank.bytes + size <= PHONE_MESSAGE_BYTES;
      const cut = blank.end > start && isShort ? blank : { end: at, bytes };
      chunks.push(text.slice(start, cut.end));
      start = cut.end;
      bytes -= cut.bytes;
      blank = { end: start, bytes: 0 };
    }
    at += character.length;
    bytes += size;
    if (/\s/.test(character)) blank = { end: at, bytes };
  }
  return [...chunks, text.slice(start)];
}

/** Words that one language has and the others do not. */
const OWN_WORDS: Readonly<Record<VoiceLocale, ReadonlySet<string>>> = {
  en: words(
    "the this that these those are was were will would should have has with from about which when then before after there here you your our we can could",
  ),
  "nb-NO": words(
    "jeg ikke dette disse den det som med til fra kan skal vil også bare når før etter hvordan hvorfor være vært dere deres vår våre hvis forslaget",
  ),
  "pt-BR": words(
    "você vocês nós não isso isto essa esse são está estão será seria com para pelo pela pelos pelas quando então antes depois sobre como sua seu podemos uma umas até já",
  ),
};

function words(text: string): ReadonlySet<string> {
  return new Set(
    text
      .toLowerCase()
      .normalize("NFC")
      .match(/\p{L}+/gu),
  );
}

/** By how many it must be ahead, and have at least. */
const CLEAR_LEAD = 2;

export function guessSpeechLocale(text: string): VoiceLocale | undefined {
  const found = [...words(text)];
  const counts = VoiceLocaleSchema.options
    .map((locale) => ({ locale, count: found.filter((word) => OWN_WORDS[locale].has(word)).length }))
    .sort((a, b) => b.count - a.count);
  const [best, next] = counts;
  return best && next && best.count - next.count >= CLEAR_LEAD ? best.locale : undefined;
}

/** In which language a reply is spoken: its own, else the person's, else the application's. */
export const replyLocale = (text: string, profile?: string | null, app?: string | null): VoiceLocale =>
  voiceLocaleOf(guessSpeechLocale(text) ?? profile ?? app);

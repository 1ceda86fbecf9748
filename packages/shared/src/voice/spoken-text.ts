import type { Nodes } from "mdast";
import { readMarkdown } from "../values/markdown";
import { utf8Length } from "../values/utf8";
import { type VoiceLocale, VoiceLocaleSchema, voiceLocaleOf } from "./contract";

// What of a text is said aloud, in which pieces and in which language.

interface SpokenText {
  /** All that can be read aloud, a paragraph a line. */
  readonly prose: string;
  /** Its sentences; while the text still grows, only those that have ended. */
  readonly sentences: readonly string[];
}

const ENDED = /[.!?…]["”’')\]]*$/;
/** A full stop that may as well belong to a number or an abbreviation. */
const MAY_GO_ON = /(?:\d|(?<!\p{L})(?:\p{L}|mrs?|ms|dr|prof|sra?|etc|f\.eks))\.$/iu;

/** Markdown that is still being written down: from here on nobody knows yet what it becomes. */
const OPEN_MARKUP = /[`[<>].*$/;

let sentences: Intl.Segmenter | undefined;

export function speakableSentences(text: string, final: boolean): SpokenText {
  const prose = paragraphs(readMarkdown(text)).filter(Boolean).join("\n");
  sentences ??= new Intl.Segmenter("und", { granularity: "sentence" });
  const all = Array.from(sentences.segment(prose), ({ segment }) => segment.trim()).filter(Boolean);
  const last = all.at(-1) ?? "";
  const isEnded = final || (ENDED.test(last) && !MAY_GO_ON.test(last));
  return { prose, sentences: isEnded ? all : all.slice(0, -1) };
}

function paragraphs(node: Nodes): readonly string[] {
  switch (node.type) {
    case "root":
    case "list":
    case "listItem":
      return node.children.flatMap(paragraphs);
    case "paragraph": {
      const text = node.children.map(inlineText).join("").replace(/\s+/g, " ").trim();
      // A table's first line looks like this until its second one is there.
      return [text.startsWith("|") ? "" : text.replace(OPEN_MARKUP, "").trimEnd()];
    }
    default:
      return [];
  }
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

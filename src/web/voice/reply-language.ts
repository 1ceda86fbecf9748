/** A line in which a coworker's instructions say in which language it answers, with the word for the language. */
const REPLY_LANGUAGE =
  /^[ \t]*(?:[-*][ \t]+)?(?:(?:reply language|response language|svars?språk|idioma d[ae] resposta)[ \t]*:[ \t]*|(?:always (?:reply|respond|answer) in|svar alltid på|sempre responda em)[ \t]+)([\p{L}-]+)/imu;

const NORWEGIAN = /^(?:nb(?:-[\p{L}-]+)?|norwegian|norsk|bokmål|norueguês)$/u;
const PORTUGUESE = /^(?:pt(?:-[\p{L}-]+)?|portuguese|português|portugisisk|brazilian)$/u;

/** The language in which a coworker answers; one that has no voice as it is written there. */
export function replyLanguageFromInstructions(text: string): string | undefined {
  const word = REPLY_LANGUAGE.exec(text.normalize("NFC"))?.[1];
  if (word === undefined) return undefined;
  const known = word.toLowerCase();
  if (NORWEGIAN.test(known)) return "nb-NO";
  return PORTUGUESE.test(known) ? "pt-BR" : word;
}

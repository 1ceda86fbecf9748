import type { Hide } from "./secret-looks";

// Secrets that a sentence names: "my password is …", in the languages that people write to us in.

const words = (list: string): string => list.trim().split(/\s+/).join("|");

const NAME = `(?:${words(`password passwd passphrase passcode pin token secret (?:api|access|secret)[\\s-]key
  passord passfrase pin-?kode hemmelighet (?:api|tilgangs)-?nøkkel
  senha palavra-passe segredo chave`)})(?:et|en)?`;
const IS = words("is was are er var é era são");
/** What else can be said of one. */
const HARMLESS = new RegExp(
  `^(?:${words(`a an the not no never always still now too being in on right wrong correct incorrect missing invalid valid expired
    empty required needed expected rejected refused accepted ignored lost gone saved stored shown asked sent visible hidden unknown
    there here fine ok null undefined none true false
    en et det ikke aldri alltid fortsatt nå for i på riktig feil galt ugyldig gyldig utløpt tomt borte påkrevd avvist godtatt lagret
    vist synlig skjult ukjent der her
    um uma o não nunca sempre ainda agora muito em no na certa errada correta incorreta inválida válida expirada vazia obrigatória
    necessária recusada rejeitada aceita perdida salva visível oculta desconhecida`)})[.,;:!?)]*$`,
  "iu",
);

const TOLD = new RegExp(
  `((?<![\\p{L}\\p{N}_])${NAME}(?:\\s+(?:mitt|min)|((?:\\s+[\\p{L}'’-]{1,20}){1,5}?))?\\s+(?:${IS}):?\\s+)("[^"\\n]+"|“[^”\\n]+”|«[^»\\n]+»|\\S+)`,
  "giu",
);
/** Right behind its name, as in "I used password …". */
const NAMED = new RegExp(
  `((?<![\\p{L}\\p{N}_])${NAME}\\s+)((?=[^\\s\\d]*\\d)(?=[^\\s\\p{L}]*\\p{L})[^\\s[‹$]\\S{5,})`,
  "giu",
);
const PLAIN_WORD = /^[\p{L}'’-]+[.,;:!?)]*$/u;

/** `onlySure`: a plain word may as well describe the secret. */
export function replaceToldSecrets(text: string, replace: Hide, onlySure: boolean): string {
  const told = text.replace(TOLD, (all, before: string, between: string | undefined, secret: string) => {
    const isPlain = PLAIN_WORD.test(secret);
    const isOther = isPlain && (onlySure || between !== undefined || HARMLESS.test(secret));
    return isOther || /^[[‹$]/.test(secret) ? all : before + replace(secret);
  });
  return onlySure
    ? told
    : told.replace(NAMED, (_, before: string, secret: string) => before + replace(secret));
}

// What the systems' own lists of programs say of an installed Mivo. Only the build reads it.

const english = {
  "packaging.summary": "An AI teammate that gets the job done",
  "packaging.description":
    "Tell Mivo what you need, like sorting your invoices, and it does the job. It uses the Claude or ChatGPT you already pay for, needs no coding and asks before anything risky.",
} as const;

/**
 * Typed by the English keys, so a new packaging text has to be added to both translations before
 * this compiles.
 */
const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "packaging.summary": "En AI-teamkollega som får jobben gjort",
  "packaging.description":
    "Si hva du trenger, for eksempel å sortere fakturaene dine, så gjør Mivo jobben. Den bruker Claude eller ChatGPT som du allerede betaler for, krever ingen koding og spør før noe risikabelt.",
};

/**
 * Only the keys are checked against the English table; a changed English sentence has to be
 * carried over here by hand.
 */
const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "packaging.summary": "Um colega de equipe de IA que faz o trabalho",
  "packaging.description":
    "Diga o que você precisa, como organizar suas notas fiscais, e o Mivo faz o trabalho. Ele usa o Claude ou o ChatGPT que você já assina, não exige programar e pergunta antes de qualquer coisa arriscada.",
};

/**
 * Nothing here refers to Locale, so a new language has to be added by hand and the compiler does
 * not ask for it in this place.
 */
export const PACKAGING_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };

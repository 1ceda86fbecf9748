/*
 * Keeps a few texts in three languages and looks one up by key and language. The English table
 * sets the keys and the other two are typed by them, so a key that is missing from a translation,
 * or stands only there, does not compile. The types say nothing about the placeholders within a
 * text; keeping those alike is up to whoever edits it. A lookup returns the text with its
 * placeholders unfilled.
 */
import type { Locale } from "../locales";

// Coworkers are told these in the words of the person's language, with their own name for {agent} and the browser
// extension's for {engine}: both stand in every language exactly so. A chat keeps the title of the language that it was
// made in, so that has to be known in each.

const english = {
  "chat.views.example.title": "NCS fields · 2025 oil production",
  "chat.views.example.loading": "Loading project data…",
  "chat.views.example.missing": "No matching 2025 oil production data",
  "chat.views.example.error":
    "The map could not load. Check the project files, field identifiers and columns, then try again.",
  "chat.views.example.retry": "Try again",
  "chat.views.example.oil": "million Sm³ of oil (2025)",
  "chat.views.example.source":
    "Sources: Sodir FactMaps field geometry and FactPages annual field production.",
  "chat.browser.ask":
    "{agent} needs your browser. Open Chrome or Edge and {agent} carries on there, where you can watch.",
  "chat.browser.extension": "{agent} uses {engine}, which needs its extension in your browser. Get it:",
  "chat.mode.auto": "Ask when needed",
  "chat.mode.yolo": "Act without asking",
  "chat.limitResume.request": "The usage limit has been reset. Please carry on where you left off.",
  "newChat.title": "New chat",
  "change.kind": "Ask to change",
  "profile.tabs.tasks": "Trained tasks",
  "sidebar.needsYou": "Needs you",
} as const;

/**
 * The values are typed as plain strings because "as const" makes the English ones literal types,
 * which would demand the English words here. A placeholder may move within its sentence but must
 * keep its name: in "chat.browser.ask" {agent} stands twice, and both places need it.
 */
const norwegian: Readonly<Record<keyof typeof english, string>> = {
  "chat.views.example.title": "Felt på norsk sokkel · oljeproduksjon i 2025",
  "chat.views.example.loading": "Laster prosjektdata…",
  "chat.views.example.missing": "Ingen samsvarende data for oljeproduksjon i 2025",
  "chat.views.example.error":
    "Kartet kunne ikke lastes. Kontroller prosjektfilene, feltidentifikatorene og kolonnene, og prøv igjen.",
  "chat.views.example.retry": "Prøv igjen",
  "chat.views.example.oil": "millioner Sm³ olje (2025)",
  "chat.views.example.source":
    "Kilder: feltgeometri fra Sodir FactMaps og årlig feltproduksjon fra FactPages.",
  "chat.browser.ask":
    "{agent} trenger nettleseren din. Åpne Chrome eller Edge, så fortsetter {agent} der, der du kan følge med.",
  "chat.browser.extension": "{agent} bruker {engine}, som trenger utvidelsen sin i nettleseren. Hent den:",
  "chat.mode.auto": "Spør ved behov",
  "chat.mode.yolo": "Handle uten å spørre",
  "chat.limitResume.request": "Bruksgrensen er nullstilt. Fortsett der du slapp.",
  "newChat.title": "Ny samtale",
  "change.kind": "Be om endring",
  "profile.tabs.tasks": "Opplærte oppgaver",
  "sidebar.needsYou": "Trenger deg",
};

/**
 * The grammar around a placeholder belongs to the text: "usa o {engine}" brings its own article,
 * so a name filled in with one would have it twice.
 */
const portuguese: Readonly<Record<keyof typeof english, string>> = {
  "chat.views.example.title": "Campos da plataforma norueguesa · produção de petróleo em 2025",
  "chat.views.example.loading": "Carregando dados do projeto…",
  "chat.views.example.missing": "Sem dados correspondentes de produção de petróleo em 2025",
  "chat.views.example.error":
    "Não foi possível carregar o mapa. Confira os arquivos do projeto, os identificadores dos campos e as colunas e tente novamente.",
  "chat.views.example.retry": "Tentar novamente",
  "chat.views.example.oil": "milhões de Sm³ de petróleo (2025)",
  "chat.views.example.source":
    "Fontes: geometria dos campos do Sodir FactMaps e produção anual por campo do FactPages.",
  "chat.browser.ask":
    "{agent} precisa do seu navegador. Abra o Chrome ou o Edge e {agent} continua lá, onde você pode acompanhar.",
  "chat.browser.extension": "{agent} usa o {engine}, que precisa da extensão no seu navegador. Instale:",
  "chat.mode.auto": "Perguntar quando precisar",
  "chat.mode.yolo": "Agir sem perguntar",
  "chat.limitResume.request": "O limite de uso foi renovado. Continue de onde você parou.",
  "newChat.title": "Nova conversa",
  "change.kind": "Pedir mudança",
  "profile.tabs.tasks": "Tarefas treinadas",
  "sidebar.needsYou": "Precisa de você",
};

/**
 * The keys have to match the codes in Locale, since instructionText indexes this object by them.
 * With strict type checking, a language added to LOCALES but not here stops that lookup from
 * compiling.
 */
export const INSTRUCTION_MESSAGES = { en: english, "nb-NO": norwegian, "pt-BR": portuguese };

/** The text as it is stored, with its arguments still open. */
export function instructionText(key: keyof typeof english, locale: Locale): string {
  // There is no fallback to English: "change.kind" with "nb-NO" gives "Be om endring", while a
  // locale outside the three would make the first lookup undefined and the second throw. A code
  // that comes from outside therefore has to be checked before it is passed as a Locale.
  return INSTRUCTION_MESSAGES[locale][key];
}

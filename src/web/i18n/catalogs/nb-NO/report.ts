/*
 * Contains the Bokmål text for reporting a problem or sending feedback, including what the user is
 * told will be sent along. The wording comes in variants for different situations: a general
 * report, one made from a conversation, plain feedback, and a combined form for either.
 */
import type { EN_REPORT } from "../en/report";
import type { Translation } from "../join";

/**
 * The notices tell the user what leaves the computer, so they have to change whenever the
 * collected data does. The notice and noticeChat texts differ in one item: the chat variant also
 * lists the latest activity in the conversation. In prefill, the \n escapes make three lines, for
 * the title, code and place, and must survive editing. The either.body text names the "Send"
 * button, the same label as settings.report.send, and ends with the same two sentences as
 * settings.report.body, so keep them aligned.
 */
export const NB_REPORT: Translation<typeof EN_REPORT> = {
  "report.corner": "Rapporter et problem",
  "report.this": "Rapporter dette",
  "report.prefill": "Feil: {title}\nKode: {code}\nHvor: {where}",
  "report.sentAs": "Sendes som {email}, så vi kan svare deg.",
  "report.off": "Rapportering er slått av på denne datamaskinen, så ingenting kan sendes.",
  "report.notice":
    "For å hjelpe oss med å fikse dette sender Mivo rapporten din til Mivo-teamet sammen med et skjermbilde av dette vinduet, loggene fra Mivo og oppsettet ditt. Passord, nøkler og tokener fjernes først.",
  "report.noticeChat":
    "For å hjelpe oss med å fikse dette sender Mivo rapporten din til Mivo-teamet sammen med et skjermbilde av dette vinduet, den siste aktiviteten i denne samtalen, loggene fra Mivo og oppsettet ditt. Passord, nøkler og tokener fjernes først.",
  "report.contents.show": "Se alt som sendes",
  "report.contents.loading": "Samler inn det som ville blitt sendt…",
  "report.contents.failed": "Mivo kunne ikke samle inn dette. Lukk og åpne igjen for å prøve på nytt.",
  "report.sentAnyway": "Rapporten din var allerede sendt da du avbrøt. Referansen din er {reference}",
  "report.gathering": "Samler inn diagnostikk og sender rapporten din…",
  "report.feedback.body": "Del en idé eller fortell oss hva som kan bli bedre.",
  "report.feedback.what": "Tilbakemeldingen din",
  "report.either.title": "Send tilbakemelding eller rapporter et problem",
  "report.either.body":
    "Del en idé eller fortell oss hva som gikk galt. Ingenting sendes før du trykker på Send. Mivo legger ved versjonen sin og operativsystemet ditt.",
  "report.either.what": "Meldingen din",
};

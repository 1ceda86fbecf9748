import type { EN_CHANGE } from "../en/change";
import type { Translation } from "../join";

export const NB_CHANGE: Translation<typeof EN_CHANGE> = {
  "change.useEngine": "Bruk {engine}",
  "change.task": "Oppgave: {task}",
  "change.context": "Fra samtalen {chat}",
  "change.blocked": "Stoppet: {action}",
  "change.composer": "Fortell {agent} hva som skal endres …",
  "change.save": "Lagre endring",
  "change.keep": "Behold som det er",
  "change.saved": "Grensene er lagret.",
  "change.back": "Tilbake til samtalen",
  "change.limit": "Grense: {limit}",
  "change.removed": "Fjernet",
  "change.added": "Lagt til",
  "change.changed": "Endret",
  "change.originalMissing": "Den opprinnelige grensen er ikke tilgjengelig",
  "change.previous": "Tidligere: {limit}",
  "change.outdated":
    "En av disse grensene er blitt en annen siden, så dette kan ikke lagres. Be om endringen en gang til.",
  "change.failed.records": "Mivo kunne ikke lagre grensene.",
  "change.failed.compile": "Mivo kunne ikke klargjøre reglene for grensene.",
  "change.failed.policies": "Mivo kunne ikke oppdatere reglene for åpne samtaler.",
  "change.failed.context": "Mivo kunne ikke oppdatere samtalens grenseinstruksjoner.",
  "change.failed.confirmation": "Mivo kunne ikke lagre bekreftelsen.",
  "change.failed.restored": "{failure} De tidligere grensene er gjenopprettet. Prøv igjen.",
  "change.failed.restore": "{failure} Noen endringer kunne ikke angres. Prøv igjen for å fullføre lagringen.",
};

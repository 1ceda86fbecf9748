import type { EN_NEW_CHAT } from "../en/new-chat";
import type { Translation } from "../join";

export const NB_NEW_CHAT: Partial<Translation<typeof EN_NEW_CHAT>> = {
  "newChat.threadBody":
    "{agent}, prosjektlederen, leser alle meldinger, bruker prosjektminnet og henter inn andre teamkolleger. For å nå noen andre, bruk @omtale.",
  "newChat.title": "Ny samtale",
  "newChat.mentionHint": "Enter nevner personen. Uten en omtale går meldingen til {agent}, som leder tråden.",
  "newChat.mentionPlaceholder": "Skriv til {agent}, eller skriv @ for å nevne noen",
  "newChat.selectionPending.title": "Automatisk valg av KI-app er satt på pause",
  "newChat.ineligible.disabled": "Denne KI-appen er slått av",
  "newChat.noEnabled.title": "Ingen aktivert KI-app er tilgjengelig",
  "newChat.direct.note":
    "Valget her gjelder bare denne samtalen. Til vanlig bruker {agent} standardmodellen i {engine}. Modeller som er slått av i Innstillinger, vises ikke her.",
  "newChat.engineOptions.failed.title": "Kunne ikke laste valgene for KI-appen til {agent}.",
  "newChat.namedSkillMissing.title": "Mivo fant ikke den opplærte oppgaven «{skill}»",
};

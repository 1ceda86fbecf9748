/*
 * Holds the Bokmål text for starting a conversation or a project thread: the greeting, mention
 * hints, the choice of AI app and model, and the messages shown when a start fails. Most failures
 * come as a title and body pair under one key prefix, with the title naming the problem and the
 * body saying what state things are in and what to do next. The strings are static data; agent,
 * engine, project and similar names arrive through brace slots.
 */
import type { EN_NEW_CHAT } from "../en/new-chat";
import type { Translation } from "../join";

/**
 * Unlike the marketplace object, this one is typed without Partial. The failure bodies must stay
 * exact about whether anything has started. The filesFailed, skillsFailed and draftSaveFailed
 * bodies say the conversation has not started, and leadSaveFailed says the same of the thread, but
 * saveFailed says it has started and that retrying will not create another. Swapping those phrases
 * would mislead someone deciding whether to retry. A slot may occur twice in one string, as
 * {agent} does in newChat.body and {engine} in ineligible.title, and both places take the same
 * value. The @ in the mention texts is the character the user types, so it stays literal.
 */
export const NB_NEW_CHAT: Translation<typeof EN_NEW_CHAT> = {
  "newChat.threadBody":
    "{agent}, prosjektlederen, leser alle meldinger, bruker prosjektminnet og henter inn andre teamkolleger. For å nå noen andre, bruk @omtale.",
  "newChat.heading": "Ny samtale med {agent}",
  "newChat.body":
    "Fortell {agent} med egne ord hva du trenger, slik du ville spurt en kollega. Eller velg en av oppgavene nedenfor som {agent} allerede kan.",
  "newChat.held": "Sendes når Mivo er klar",
  "newChat.lead": "Leder",
  "newChat.searchCoworkers": "Finn en teamkollega",
  "newChat.inThread": "I denne tråden",
  "newChat.bringIntoThread": "Ta med i denne tråden",
  "newChat.noCoworkers": "Fant ingen teamkolleger",
  "newChat.mentionHint": "Enter nevner personen. Uten en omtale går meldingen til {agent}, som leder tråden.",
  "newChat.mentionHint.teammate": "Enter nevner personen. Uten en omtale går meldingen til {agent}.",
  "newChat.mentionPlaceholder": "Skriv til {agent}, eller skriv @ for å nevne noen",
  "newChat.threadHeading": "Start en tråd i {project}",
  "newChat.selectionPending.title": "Automatisk valg av KI-app er satt på pause",
  "newChat.ineligible.selectionPending":
    "Mivo kunne ikke ta i bruk valget ditt av KI-apper. Automatisk valg er satt på pause til Mivo kan holde seg til KI-appene du har valgt. Sjekk innstillingene dine, og prøv igjen.",
  "newChat.ineligible.autoSignIn": "Innlogging kreves for {engines}",
  "newChat.ineligible.title":
    "{agent} jobber via {engine}, men du er ikke logget inn på {engine} akkurat nå.",
  "newChat.ineligible.body":
    "Logg inn for å starte denne samtalen. Eller velg en annen KI-app for samtalen under meldingsfeltet.",
  "newChat.ineligible.logIn": "Logg inn på {engine}",
  "newChat.ineligible.openEngines": "Åpne KI-apper",
  "newChat.ineligible.disabled": "Denne KI-appen er slått av",
  "newChat.ineligible.unconnected": "Denne KI-appen er installert, men ikke koblet til Mivo ennå",
  "newChat.ineligible.notInstalled": "Denne KI-appen er ikke installert",
  "newChat.ineligible.unhealthy": "Denne KI-appen svarer ikke",
  "newChat.ineligible.loggedOut": "Logg inn på denne KI-appen først",
  "newChat.ineligible.rateLimited": "Du har nådd grensen din i denne KI-appen for nå",
  "newChat.ineligible.missingCapability": "Denne KI-appen kan ikke gjøre dette arbeidet",
  "newChat.ineligible.notFound": "Mivo finner ikke denne KI-appen. Sjekk KI-apper i Innstillinger.",
  "newChat.noEnabled.title": "Ingen aktivert KI-app er tilgjengelig",
  "newChat.noEnabled.body": "Slå på en KI-app i Innstillinger, sjekk at du er logget inn, og prøv igjen.",
  "newChat.modelUnavailable.body":
    "Mivo kunne ikke velge en modell automatisk. Sjekk valget av KI-app og modell, og prøv igjen.",
  "newChat.modelUnavailable.engine": "Velg en annen modell for {engine}.",
  "newChat.direct.note":
    "Valget her gjelder bare denne samtalen. Til vanlig bruker {agent} standardmodellen i {engine}. Modeller som er slått av i Innstillinger, vises ikke her.",
  "newChat.direct.noteWithModel":
    "Valget her gjelder bare denne samtalen. {agent} bruker til vanlig {engine} med {model}.",
  "newChat.direct.routedNote":
    "Valget her gjelder bare denne samtalen. Til vanlig velger Mivo en KI-app for {agent}.",
  "newChat.engineChip.label": "KI-app og modell: {choice}",
  "newChat.engineChip.dialog": "Velg KI-app og modell",
  "newChat.engineChip.failed": "Valgene ble ikke lastet",
  "newChat.engineOptions.failed.title": "Kunne ikke laste valgene for KI-appen til {agent}.",
  "newChat.engineOptions.failed.body": "Du kan fortsatt sende meldingen din.",
  "newChat.filesFailed.title": "Mivo kunne ikke lese instruksjonene til denne teamkollegaen",
  "newChat.filesFailed.body":
    "Samtalen er ikke startet. Prøv igjen for å lese instruksjonene, minnet og de installerte opplærte oppgavene til teamkollegaen.",
  "newChat.namedSkillMissing.title": "Mivo fant ikke den opplærte oppgaven «{skill}»",
  "newChat.skillMissing.title": "Mivo fant ikke en av de opplærte oppgavene til denne teamkollegaen",
  "newChat.skillFolderMissing.title":
    "Mivo fant ikke mappen med de opplærte oppgavene til denne teamkollegaen",
  "newChat.skillsFailed.title": "Mivo kunne ikke laste inn de opplærte oppgavene til denne teamkollegaen",
  "newChat.skillsFailed.body": "Samtalen er ikke startet.",
  "newChat.saveFailed.title": "Mivo kunne ikke lagre denne samtalen",
  "newChat.saveFailed.body":
    "Samtalen din er startet. Prøv igjen for å lagre og åpne den. Mivo starter ikke en til.",
  "newChat.unavailable.title": "Denne samtalen er ikke tilgjengelig",
  "newChat.unavailable.body":
    "Åpne et prosjekt i sidemenyen, og velg en av teamkollegene der for å starte en samtale.",
  "newChat.personalFolderMissing.title": "Mivo finner ikke mappen til denne samtalen",
  "newChat.personalFolderMissing.body":
    "Utkastet ditt er her fortsatt. Mivo kan opprette en ny mappe og prøve igjen.",
  "newChat.personalFolderMissing.retry": "Opprett mappe og prøv igjen",
  "newChat.projectFolderMissing.webBody":
    "Den kan være flyttet, slettet eller ha fått nytt navn. Åpne Mivo på datamaskinen din for å velge hvor mappen er nå, og prøv igjen.",
  "newChat.projectFolderMissing.title": "Mivo finner ikke mappen til dette prosjektet",
  "newChat.projectFolderMissing.body":
    "Den kan være flyttet, slettet eller ha fått nytt navn. Velg hvor mappen er nå, eller prøv igjen når den er tilbake.",
  "newChat.folderFailed.title": "Mivo kan ikke jobbe i denne mappen",
  "newChat.folderFailed.body":
    "Mappen kan være flyttet eller slettet. Velg en annen mappe, eller prøv igjen.",
  "newChat.leadSaveFailed.title": "Mivo kunne ikke lagre prosjektlederen",
  "newChat.leadSaveFailed.body":
    "Tråden er ikke startet. Prøv igjen for å lagre prosjektlederen og sende meldingen din.",
  "newChat.personal.openFolder": "Åpne samtalemappen",
  "newChat.personal.openFailed": "Mivo kunne ikke åpne mappen til denne samtalen. Prøv igjen.",
  "newChat.draftSaveFailed.title": "Mivo kunne ikke lagre meldingen din",
  "newChat.draftSaveFailed.body":
    "Samtalen din er ikke startet. Prøv igjen for å lagre meldingen og starte samtalen.",
};

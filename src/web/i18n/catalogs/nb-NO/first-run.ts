/*
 * Provides the Norwegian text for first-run setup: the step names, the usage notice, the opening
 * conversation and the Mac permissions. Unlike the type imports beside it, the contact address is
 * a real value, needed when the table is built.
 */
import { CONTACT_EMAIL } from "../addresses";
import type { EN_FIRST_RUN } from "../en/first-run";
import type { Translation } from "../join";

/**
 * Two kinds of substitution meet here. The notice is a template literal, so ${CONTACT_EMAIL} is
 * replaced once, as the module loads; with ordinary quotes the user would see the expression
 * itself. {agent} has no dollar sign and stays in the string until the message is formatted.
 * Permissions are described as optional, which is why a failed permission step offers both
 * retrying and continuing, while a failed save names Fortsett as the way to retry.
 */
export const NB_FIRST_RUN: Translation<typeof EN_FIRST_RUN> = {
  "firstRun.steps.label": "Oppsettstrinn",
  "firstRun.steps.signIn": "Logg inn",
  "firstRun.steps.aiApps": "Dine KI-apper",
  "firstRun.steps.permissions": "Mac-tillatelser",
  "firstRun.notice": `Vi registrerer hvordan du bruker Mivo, og får en rapport når den krasjer, slik at den fortsetter å virke for deg. Vil du reservere deg, kan du skrive til ${CONTACT_EMAIL}.`,
  "firstRun.mivo.instructions": "Hjelp med daglige oppgaver",
  "firstRun.mivo.chatTitle": "Samtale med Mivo",
  "firstRun.mivo.failed": "Mivo kunne ikke åpne samtalen din. Prøv igjen.",
  "firstRun.coworker.chatTitle": "Samtale med {agent}",
  "firstRun.permissions.title": "Sett opp Mac-tillatelser",
  "firstRun.permissions.body": "Velg hvilke tillatelser du vil gi. Alle er valgfrie.",
  "firstRun.permissions.notifications":
    "Sier fra når en teamkollega trenger deg eller er ferdig med arbeidet.",
  "firstRun.permissions.accessibility": "Lar teamkolleger klikke og skrive i appene dine.",
  "firstRun.permissions.screenRecording": "Lar teamkolleger ta skjermbilder mens de jobber.",
  "firstRun.permissions.microphoneLabel": "Mikrofon",
  "firstRun.permissions.microphone": "Gjør tale om til tekst i meldingene dine.",
  "firstRun.permissions.request": "Gi tilgang",
  "firstRun.permissions.openSettings": "Systeminnstillinger",
  "firstRun.permissions.checking": "Sjekker …",
  "firstRun.permissions.unavailable": "Utilgjengelig",
  "firstRun.permissions.actionFailed":
    "Mivo kunne ikke fullføre dette tillatelsestrinnet. Prøv igjen eller fortsett.",
  "firstRun.permissions.saveFailed": "Mivo kunne ikke lagre oppsettet. Velg Fortsett for å prøve igjen.",
  "firstRun.permissions.restart": "Start Mivo på nytt for å ta tilgangen i bruk. Oppsettet fortsetter her.",
  "firstRun.permissions.later":
    "Det kan komme egne forespørsler om beskyttede mapper, data fra Chrome eller Edge, enkelte nettsteder eller Terminal.",
};

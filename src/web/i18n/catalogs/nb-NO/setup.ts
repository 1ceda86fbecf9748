/*
 * Provides the Bokmål text for first-time setup, where Mivo starts, looks for AI apps on the
 * computer and gets them installed, connected and signed in. Each group of keys covers one
 * situation, usually with a title, a body and sometimes a footer. The reconnecting group covers a
 * lost link to the background service, with separate wording for when unsaved changes hold up the
 * reconnection.
 */
import type { EN_SETUP } from "../en/setup";
import type { Translation } from "../join";

/**
 * Paired asterisks mark the button names to emphasise, as in **Tillat alltid**; keep both pairs
 * around the words when editing. That name refers to a button in a macOS prompt, so it should
 * match what macOS shows in Norwegian, not be reworded freely. The credentialsDenied body
 * separates the Mac login password from the login keychain password because the two can differ.
 * The chooseEngines states are short labels for one app each, and only "unchecked" among them
 * names the app through {engine}.
 */
export const NB_SETUP: Translation<typeof EN_SETUP> = {
  "setup.checking.title": "Sjekker KI-appene dine…",
  "setup.starting.title": "Gjør Mivo klar…",
  "setup.starting.body":
    "Dette tar noen sekunder. Deretter ser Mivo etter KI-appene du allerede bruker på denne datamaskinen.",
  "setup.starting.credentials":
    "Hvis macOS spør, skriv inn passordet du bruker til å logge på Macen, og velg **Tillat alltid**.",
  "setup.chooseEngines.titleTrial": "Velg KI-appene teamkollegene dine bruker",
  "setup.chooseEngines.bodyPro": "Velg så mange du vil.",
  "setup.chooseEngines.footerTrial": "Du kan endre dette senere i KI-apper under Innstillinger.",
  "setup.chooseEngines.use": "Bruk {engine}",
  "setup.chooseEngines.state.notInstalled": "Ikke installert",
  "setup.chooseEngines.state.unchecked": "Kunne ikke sjekke {engine}",
  "setup.chooseEngines.state.loggedOut": "Ikke logget inn",
  "setup.chooseEngines.state.installing": "Installerer…",
  "setup.chooseEngines.state.waitingForLogin": "Venter på at du logger inn i nettleseren…",
  "setup.missing.title": "Installer en KI-app for å fortsette",
  "setup.missing.body":
    "Teamkollegene dine jobber via en KI-app du allerede betaler for. Velg en du har konto hos, så installerer Mivo den for deg.",
  "setup.missing.footer": "Under installasjonen kan nettleseren åpnes, så du kan logge inn.",
  "setup.unconnected.title": "Koble til KI-appene dine",
  "setup.unconnected.body":
    "Datamaskinen din har KI-apper. Mivo trenger et lite program for å jobbe med hver av dem, og laster det ned én gang.",
  "setup.loggedOut.title": "Logg inn på KI-appene dine",
  "setup.loggedOut.body":
    "Datamaskinen din har KI-apper, men du er ikke logget inn på dem. Mivo kan ikke bruke dem før du logger inn.",
  "setup.loggedOut.footer": "Du logger inn i nettleseren.",
  "setup.credentialsDenied.title": "Tillat tilgang til nøkkelringen",
  "setup.credentialsDenied.body":
    "Velg **Prøv igjen**. Bruk passordet du logger på Macen med, eller passordet til påloggingsnøkkelringen hvis det er et annet. Velg **Tillat alltid**.",
  "setup.reconnecting.title": "Kobler til Mivos bakgrunnstjeneste på nytt…",
  "setup.reconnecting.body": "Mivo prøver igjen automatisk. Det kan ta noen sekunder.",
  "setup.reconnecting.unsaved":
    "Du har endringer som ikke er lagret. Lagre eller forkast dem, så kobler Mivo til på nytt.",
};

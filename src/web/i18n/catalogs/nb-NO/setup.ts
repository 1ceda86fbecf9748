import type { EN_SETUP } from "../en/setup";
import type { Translation } from "../join";

export const NB_SETUP: Partial<Translation<typeof EN_SETUP>> = {
  "setup.checking.title": "Sjekker AI-appene dine…",
  "setup.starting.title": "Gjør Mivo klar…",
  "setup.starting.credentials":
    "Hvis macOS spør, skriv inn passordet du bruker til å logge på Macen, og velg **Tillat alltid**.",
  "setup.chooseEngines.titleTrial": "Velg KI-appene teamkollegene dine bruker",
  "setup.chooseEngines.bodyPro": "Velg så mange du vil.",
  "setup.chooseEngines.footerTrial": "Du kan endre dette senere i KI-apper under Innstillinger.",
  "setup.chooseEngines.use": "Bruk {engine}",
  "setup.chooseEngines.state.loggedOut": "Ikke logget inn",
  "setup.credentialsDenied.title": "Tillat tilgang til nøkkelringen",
  "setup.credentialsDenied.body":
    "Velg **Prøv igjen**. Bruk passordet du logger på Macen med, eller passordet til påloggingsnøkkelringen hvis det er et annet. Velg **Tillat alltid**.",
  "setup.reconnecting.title": "Kobler til Mivos bakgrunnstjeneste på nytt…",
};

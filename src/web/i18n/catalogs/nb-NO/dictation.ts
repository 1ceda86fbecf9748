/*
 * Carries the Norwegian wording for dictation from start to finish: offering the one-time
 * download, following its progress, managing it in settings, and then recording and transcribing.
 * Progress appears in both the dialog and the settings row, so the two sets of messages describe
 * the same download and need to agree. The microphone messages end with the text in the message
 * field, where the user looks it over before sending.
 */
import type { EN_DICTATION } from "../en/dictation";
import type { Translation } from "../join";

/**
 * {done} and {size} carry no unit in the patterns, so they must arrive already formatted: "40 MB"
 * and "120 MB" give "40 MB av 120 MB". The failure texts make different promises. A stopped
 * download says that what was fetched is kept, and the settings row likewise offers to continue,
 * whereas a failed verification says it must start over. Swapping them would mislead the user
 * about what a retry does. The transcription error also states that the message is unchanged,
 * which holds only while a failure leaves the draft alone.
 */
export const NB_DICTATION: Translation<typeof EN_DICTATION> = {
  "dictation.download.title": "Slå på diktering?",
  "dictation.download.what": "Diktering gjør stemmen din om til tekst i meldingsfeltet.",
  "dictation.download.cost":
    "Det krever en engangsnedlasting på {size}, og deretter virker det uten internett. Stemmen din forlater aldri denne datamaskinen.",
  "dictation.download.confirm": "Last ned {size}",
  "dictation.download.verifying": "Sjekker nedlastingen…",
  "dictation.download.cancel": "Avbryt nedlastingen",
  "dictation.download.close": "Lukk",
  "dictation.download.progress.title": "Laster ned diktering",
  "dictation.download.progress.line": "{done} av {size}",
  "dictation.download.progress.hint":
    "Du kan lukke dette vinduet. Nedlastingen fortsetter, og Mivo sier fra når dikteringen er klar.",
  "dictation.download.failed.title": "Dikteringen ble ikke lastet ned",
  "dictation.download.failed.body":
    "Nedlastingen stoppet. Sjekk nettilkoblingen, og prøv igjen. Det som allerede er lastet ned, er tatt vare på.",
  "dictation.download.failed.space":
    "Det er ikke nok ledig plass på denne datamaskinen. Diktering krever {size}. Frigjør litt plass, og prøv igjen.",
  "dictation.download.failed.verification":
    "Mivo kunne ikke sjekke nedlastingen, så den må begynne på nytt. Prøv igjen.",
  "dictation.download.failed.storage":
    "Mivo kunne ikke lagre nedlastingen på denne datamaskinen. Lukk alt som bruker filene, og prøv igjen.",
  "dictation.download.ready.title": "Dikteringen er klar",
  "dictation.download.ready.detail": "Trykk på mikrofonen i meldingsfeltet for å begynne.",
  "dictation.settings.row.title": "Diktering",
  "dictation.settings.row.none": "Snakk i stedet for å skrive. Krever en engangsnedlasting på {size}.",
  "dictation.settings.row.progress": "Laster ned… {done} av {size}",
  "dictation.settings.row.ready": "Klar · bruker {size} på denne datamaskinen",
  "dictation.settings.row.failed": "Nedlastingen stoppet. Prøv igjen for å fortsette.",
  "dictation.settings.row.download": "Last ned",
  "dictation.settings.row.remove": "Fjern",
  "dictation.settings.remove.title": "Fjerne diktering?",
  "dictation.settings.remove.body":
    "Dette frigjør {size} på denne datamaskinen. Du kan laste ned diktering igjen når du vil.",
  "dictation.settings.remove.error.title": "Mivo kunne ikke fjerne diktering",
  "dictation.settings.remove.error.detail": "Lukk alt som bruker diktering, og prøv igjen.",
  "dictation.mic.label": "Dikter en melding",
  "dictation.mic.listening": "Lytter…",
  "dictation.mic.listeningFooter": "Stemmen din blir på denne datamaskinen.",
  "dictation.mic.meter": "Mikrofonaktivitet",
  "dictation.mic.finish": "Fullfør dikteringen",
  "dictation.mic.cancel": "Avbryt dikteringen",
  "dictation.mic.transcribing": "Skriver det ned…",
  "dictation.mic.draftHint": "Se over teksten, og trykk så på Send.",
  "dictation.mic.error.title": "Dikteringen fungerte ikke",
  "dictation.mic.error.detail": "Mivo fikk ikke gjort talen din om til tekst. Meldingen din er uendret.",
  "dictation.mic.blocked.title": "Mivo kan ikke bruke mikrofonen din",
  "dictation.mic.blocked.detail":
    "Gi Mivo tilgang til mikrofonen i innstillingene på datamaskinen, og prøv igjen.",
  "dictation.mic.silent.title": "Mivo hørte ingenting",
  "dictation.mic.silent.detail": "Sjekk at riktig mikrofon er valgt, og prøv igjen.",
};

import type { EN_DICTATION } from "../en/dictation";
import type { Translation } from "../join";

export const NB_DICTATION: Partial<Translation<typeof EN_DICTATION>> = {
  "dictation.download.title": "Slå på diktering?",
  "dictation.download.what": "Diktering gjør stemmen din om til tekst i meldingsfeltet.",
  "dictation.download.confirm": "Last ned {size}",
  "dictation.download.cancel": "Avbryt nedlastingen",
  "dictation.download.progress.line": "{done} av {size}",
  "dictation.download.ready.detail": "Trykk på mikrofonen i meldingsfeltet for å begynne.",
  "dictation.settings.row.progress": "Laster ned… {done} av {size}",
  "dictation.settings.row.ready": "Klar · bruker {size} på denne datamaskinen",
  "dictation.settings.row.download": "Last ned",
  "dictation.settings.row.remove": "Fjern",
  "dictation.mic.label": "Dikter en melding",
  "dictation.mic.draftHint": "Se over teksten, og trykk så på Send.",
};

import type { EN_DICTATION } from "../en/dictation";
import type { Translation } from "../join";

export const PT_DICTATION: Partial<Translation<typeof EN_DICTATION>> = {
  "dictation.download.title": "Ativar o ditado?",
  "dictation.download.what": "O ditado transforma sua voz em texto na caixa de mensagem.",
  "dictation.download.confirm": "Baixar {size}",
  "dictation.download.cancel": "Parar de baixar",
  "dictation.download.progress.line": "{done} de {size}",
  "dictation.download.ready.title": "O ditado está pronto",
  "dictation.download.ready.detail": "Clique no microfone na caixa de mensagem para começar.",
  "dictation.settings.row.progress": "Baixando… {done} de {size}",
  "dictation.settings.row.ready": "Pronto · ocupa {size} neste computador",
  "dictation.settings.row.download": "Baixar",
  "dictation.settings.row.remove": "Remover",
  "dictation.mic.label": "Ditar uma mensagem",
  "dictation.mic.draftHint": "Confira o texto e clique em Enviar.",
};

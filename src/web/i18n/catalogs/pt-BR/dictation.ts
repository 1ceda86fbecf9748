/*
 * Provides the Brazilian Portuguese text for dictation, from the one-time download to recording
 * and transcription. The download strings cover consent, progress, checking, failure and
 * readiness, and the settings strings restate that state in a single row with download and remove
 * actions. The microphone strings then take over: listening, transcribing, and a draft the user
 * still has to send. Several sentences describe behaviour, such as speech staying on the computer,
 * so they have to change whenever that behaviour does.
 */
import type { EN_DICTATION } from "../en/dictation";
import type { Translation } from "../join";

/**
 * The {done} and {size} values must arrive with their units, because the strings add none: 120 MB
 * and 500 MB give "120 MB de 500 MB". The failure texts are not interchangeable. The general one
 * says the part already downloaded is kept, while the verification one says the download restarts
 * from zero. Closing and cancelling differ as well: progress.hint tells the user the download goes
 * on after the window closes, and "Parar de baixar" is the label that ends it.
 */
export const PT_DICTATION: Translation<typeof EN_DICTATION> = {
  "dictation.download.title": "Ativar o ditado?",
  "dictation.download.what": "O ditado transforma sua voz em texto na caixa de mensagem.",
  "dictation.download.cost":
    "É preciso baixar {size} uma única vez, e depois ele funciona sem internet. Sua voz nunca sai deste computador.",
  "dictation.download.confirm": "Baixar {size}",
  "dictation.download.verifying": "Verificando o que foi baixado…",
  "dictation.download.cancel": "Parar de baixar",
  "dictation.download.close": "Fechar",
  "dictation.download.progress.title": "Baixando o ditado",
  "dictation.download.progress.line": "{done} de {size}",
  "dictation.download.progress.hint":
    "Você pode fechar esta janela. O download continua, e o Mivo avisa quando o ditado estiver pronto.",
  "dictation.download.failed.title": "O ditado não foi baixado",
  "dictation.download.failed.body":
    "O download parou. Verifique sua conexão com a internet e tente novamente. O que já foi baixado continua salvo.",
  "dictation.download.failed.space":
    "Não há espaço livre suficiente neste computador. O ditado precisa de {size}. Libere espaço e tente novamente.",
  "dictation.download.failed.verification":
    "O Mivo não conseguiu verificar o que foi baixado, então o download vai recomeçar do zero. Tente novamente.",
  "dictation.download.failed.storage":
    "O Mivo não conseguiu salvar o download neste computador. Feche tudo o que estiver usando os arquivos e tente novamente.",
  "dictation.download.ready.title": "O ditado está pronto",
  "dictation.download.ready.detail": "Clique no microfone na caixa de mensagem para começar.",
  "dictation.settings.row.title": "Ditado",
  "dictation.settings.row.none": "Fale em vez de digitar. É preciso baixar {size} uma única vez.",
  "dictation.settings.row.progress": "Baixando… {done} de {size}",
  "dictation.settings.row.ready": "Pronto · ocupa {size} neste computador",
  "dictation.settings.row.failed": "O download parou. Tente novamente para continuar.",
  "dictation.settings.row.download": "Baixar",
  "dictation.settings.row.remove": "Remover",
  "dictation.settings.remove.title": "Remover o ditado?",
  "dictation.settings.remove.body":
    "Isso libera {size} neste computador. Você pode baixar o ditado de novo quando quiser.",
  "dictation.settings.remove.error.title": "O Mivo não conseguiu remover o ditado",
  "dictation.settings.remove.error.detail": "Feche tudo o que estiver usando o ditado e tente novamente.",
  "dictation.mic.label": "Ditar uma mensagem",
  "dictation.mic.listening": "Ouvindo…",
  "dictation.mic.listeningFooter": "Sua voz fica neste computador.",
  "dictation.mic.meter": "Atividade do microfone",
  "dictation.mic.finish": "Concluir o ditado",
  "dictation.mic.cancel": "Cancelar o ditado",
  "dictation.mic.transcribing": "Transcrevendo…",
  "dictation.mic.draftHint": "Confira o texto e clique em Enviar.",
  "dictation.mic.error.title": "O ditado não funcionou",
  "dictation.mic.error.detail":
    "O Mivo não conseguiu transformar sua fala em texto. Sua mensagem continua como estava.",
  "dictation.mic.blocked.title": "O Mivo não consegue usar seu microfone",
  "dictation.mic.blocked.detail":
    "Permita o acesso do Mivo ao microfone nas configurações do seu computador e tente novamente.",
  "dictation.mic.silent.title": "O Mivo não ouviu nada",
  "dictation.mic.silent.detail": "Confira se o microfone certo está selecionado e tente novamente.",
};

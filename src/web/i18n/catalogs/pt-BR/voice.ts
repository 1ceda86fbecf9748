/*
 * Brazilian Portuguese wording for voice: calls from a phone through the person's computer, the
 * choice and speed of a voice, and the download, checking and removal of voice files. The download
 * texts follow its course, from the question with the size, through progress and verification, to
 * ready or failed. Separate error texts tell apart network, verification, disk space, host and
 * storage trouble, since the person has to do something different for several of them. The chat
 * entries cover a reply that can't be heard yet or has stopped.
 */
import type { EN_VOICE } from "../en/voice";
import type { Translation } from "../join";

/**
 * {size} and {done} are inserted as they come, with no number formatting in the message, so they
 * must arrive as finished text with a unit: "120 MB" and "300 MB" give "120 MB de 300 MB". The 60
 * minutes in voice.phone.ended.title are written into the text and won't follow a changed limit.
 * After a network error the text promises that the downloaded part is kept, while after a failed
 * verification it announces a start from zero, so the two can't be swapped. "Lenta", "Rápida" and
 * "Pronta" are feminine to agree with "velocidade" and "voz".
 */
export const PT_VOICE: Translation<typeof EN_VOICE> = {
  "voice.phone.connecting": "Conectando ao seu computador…",
  "voice.phone.reconnecting": "Reconectando…",
  "voice.phone.ended.title": "A chamada terminou após 60 minutos",
  "voice.phone.ended.detail": "Ligue de novo para continuar conversando.",
  "voice.phone.failed.title": "Não foi possível conectar a chamada ao seu computador",
  "voice.phone.failed.detail": "Verifique sua conexão com a internet e tente novamente.",
  "voice.phone.unavailable.offline": "Abra o Mivo no seu computador para usar a voz.",
  "voice.phone.unavailable.voiceNotReady": "A voz ainda não está pronta no seu computador.",
  "voice.phone.unavailable.dictationNotReady": "O ditado ainda não está pronto no seu computador.",
  "voice.phone.unavailable.update": "Atualize o Mivo no seu computador para usar a voz.",
  "voice.phone.unavailable.busy": "O serviço de voz está ocupado. Tente novamente em alguns minutos.",
  "voice.phone.unavailable.micBlocked":
    "Permita o acesso do Mivo ao microfone nas configurações do navegador.",
  "voice.title": "Voz",
  "voice.description": "Ouça as respostas do seu colega de equipe durante as chamadas.",
  "voice.ready": "Pronta · ocupa {size} neste computador",
  "voice.picker.en": "Voz em inglês",
  "voice.picker.nb": "Voz em norueguês bokmål",
  "voice.picker.pt": "Voz em português do Brasil",
  "voice.preview.play": "Ouvir amostra",
  "voice.preview.stop": "Parar amostra",
  "voice.preview.name": "Ouvir amostra da voz {voice}",
  "voice.speed.title": "Velocidade da fala",
  "voice.speed.slow": "Lenta",
  "voice.speed.normal": "Normal",
  "voice.speed.fast": "Rápida",
  "voice.action.download": "Baixar",
  "voice.action.cancel": "Parar de baixar",
  "voice.action.remove": "Remover",
  "voice.download.first": "Ativar a voz?",
  "voice.download.more": "Baixar as vozes selecionadas?",
  "voice.download.body":
    "As vozes selecionadas precisam de um download de {size}. O Mivo gera o áudio neste computador.",
  "voice.download.confirm": "Baixar {size}",
  "voice.download.ready": "Suas vozes estão prontas",
  "voice.download.failed": "Os arquivos de voz não foram baixados",
  "voice.progress.title": "Baixando os arquivos de voz",
  "voice.progress.hint":
    "Você pode fechar esta janela. O download continua, e o Mivo avisa quando as vozes estiverem prontas.",
  "voice.progress.verify": "Verificando o que foi baixado…",
  "voice.progress.dialog": "{done} de {size}",
  "voice.progress.row": "Baixando… {done} de {size}",
  "voice.error.network":
    "O download parou. Verifique sua conexão com a internet e tente novamente. O que já foi baixado continua salvo.",
  "voice.error.verification":
    "O Mivo não conseguiu verificar o que foi baixado, então o download vai recomeçar do zero. Tente novamente.",
  "voice.error.space":
    "Não há espaço livre suficiente neste computador. O download precisa de {size} de espaço livre. Libere espaço e tente novamente.",
  "voice.error.host": "O Mivo não conseguiu baixar os arquivos de voz. Tente novamente mais tarde.",
  "voice.error.storage":
    "O Mivo não conseguiu salvar o download neste computador. Feche tudo o que estiver usando os arquivos e tente novamente.",
  "voice.error.status": "O Mivo não conseguiu verificar quais vozes estão prontas. Tente novamente.",
  "voice.chat.missing": "Baixe a voz selecionada para ouvi-la.",
  "voice.chat.settings": "Abrir configurações de voz",
  "voice.chat.stopped": "A voz parou. Tente novamente para ouvi-la.",
  "voice.chat.download": "Baixe a voz em {language} para ouvir respostas em {language}.",
  "voice.remove.failed":
    "O Mivo não conseguiu remover os arquivos de voz. Feche tudo o que estiver usando esses arquivos e tente novamente.",
  "voice.remove.title": "Remover os arquivos de voz?",
  "voice.remove.body":
    "Isso libera {size} neste computador. Você pode baixar as vozes de novo quando quiser.",
};

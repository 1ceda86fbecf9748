import type { EN_VOICE } from "../en/voice";
import type { Translation } from "../join";

export const PT_VOICE: Partial<Translation<typeof EN_VOICE>> = {
  "voice.phone.ended.title": "A chamada terminou após 60 minutos",
  "voice.phone.ended.detail": "Ligue de novo para continuar conversando.",
  "voice.title": "Voz",
  "voice.ready": "Pronta · ocupa {size} neste computador",
  "voice.picker.en": "Voz em inglês",
  "voice.picker.pt": "Voz em português do Brasil",
  "voice.preview.play": "Ouvir amostra",
  "voice.speed.title": "Velocidade da fala",
  "voice.speed.slow": "Lenta",
  "voice.speed.normal": "Normal",
  "voice.speed.fast": "Rápida",
  "voice.action.download": "Baixar",
  "voice.action.cancel": "Parar de baixar",
  "voice.action.remove": "Remover",
  "voice.download.first": "Ativar a voz?",
  "voice.download.confirm": "Baixar {size}",
  "voice.download.ready": "Suas vozes estão prontas",
  "voice.progress.title": "Baixando os arquivos de voz",
  "voice.progress.hint":
    "Você pode fechar esta janela. O download continua, e o Mivo avisa quando as vozes estiverem prontas.",
  "voice.progress.verify": "Verificando o que foi baixado…",
  "voice.chat.download": "Baixe a voz em {language} para ouvir respostas em {language}.",
};

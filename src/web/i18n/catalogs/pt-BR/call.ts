import type { EN_CALL } from "../en/call";
import type { Translation } from "../join";

export const PT_CALL: Translation<typeof EN_CALL> = {
  "call.failure.title": "A chamada não funcionou",
  "call.failure.detail": "Seu rascunho continua como estava.",
  "call.failure.blocked":
    "Permita o acesso do Mivo ao microfone nas configurações do seu computador e tente novamente.",
  "call.setup.title": "Ativar as chamadas?",
  "call.setup.both":
    "Para ligar para {agent}, o Mivo precisa baixar duas coisas uma única vez. Sua voz nunca sai deste computador.",
  "call.setup.one": "Para ligar para {agent}, o Mivo precisa baixar mais uma coisa.",
  "call.setup.dictation": "Para {agent} ouvir o que você diz",
  "call.setup.voice": "Para {agent} responder em voz alta em {language}",
  "call.setup.progressTitle": "Preparando as chamadas",
  "call.setup.hint":
    "Você pode fechar esta janela. Os downloads continuam, e o Mivo avisa quando as chamadas estiverem prontas.",
  "call.setup.ready": "As chamadas estão prontas",
  "call.setup.failedTitle": "As chamadas ainda não estão prontas",
  "call.setup.noSpace":
    "Não há espaço livre suficiente neste computador. As chamadas precisam de {size}. Libere espaço e tente novamente.",
  "call.setup.phoneBoth":
    "Para ligar para {agent}, o Mivo no seu computador precisa baixar duas coisas uma única vez. Deixe o Mivo aberto lá até os downloads terminarem.",
  "call.setup.phoneProgress": "Baixando no seu computador",
  "call.setup.phoneOfflineTitle": "As chamadas precisam do seu computador",
};

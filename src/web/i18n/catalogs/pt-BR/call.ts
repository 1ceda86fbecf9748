import type { EN_CALL } from "../en/call";
import type { Translation } from "../join";

export const PT_CALL: Partial<Translation<typeof EN_CALL>> = {
  "call.failure.detail": "Seu rascunho continua como estava.",
  "call.setup.title": "Ativar as chamadas?",
  "call.setup.both":
    "Para ligar para {agent}, o Mivo precisa baixar duas coisas uma única vez. Sua voz nunca sai deste computador.",
  "call.setup.one": "Para ligar para {agent}, o Mivo precisa baixar mais uma coisa.",
  "call.setup.dictation": "Para {agent} ouvir o que você diz",
  "call.setup.voice": "Para {agent} responder em voz alta em {language}",
};

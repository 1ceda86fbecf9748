import type { EN_BRAINSTORM } from "../en/brainstorm";
import type { Translation } from "../join";

export const PT_BRAINSTORM: Translation<typeof EN_BRAINSTORM> = {
  "brainstorm.voice.turnOn": "Ligar para {agent}",
  "brainstorm.voice.turnOnTooltip":
    "Fale em vez de digitar. {agent} continua trabalhando e responde em voz alta.",
  "brainstorm.voice.turnOff": "Encerrar a chamada",
  "brainstorm.voice.turnOffTooltip": "Encerrar a chamada (Esc)",
  "brainstorm.voice.keyboard": "Digitar uma mensagem",
  "brainstorm.voice.keyboardTooltip": "Digitar ou colar em vez de falar",
  "brainstorm.voice.keyboardCloseTooltip": "Voltar a falar (Esc)",
  "brainstorm.voice.paused": "Escuta pausada",
  "brainstorm.voice.speaking": "{agent} está falando…",
  "brainstorm.voice.playback": "Voz de {agent}",
};

import type { EN_BRAINSTORM } from "../en/brainstorm";
import type { Translation } from "../join";

export const PT_BRAINSTORM: Partial<Translation<typeof EN_BRAINSTORM>> = {
  "brainstorm.voice.turnOn": "Ligar para {agent}",
  "brainstorm.voice.turnOff": "Encerrar a chamada",
  "brainstorm.voice.turnOffTooltip": "Encerrar a chamada (Esc)",
  "brainstorm.voice.keyboardCloseTooltip": "Voltar a falar (Esc)",
  "brainstorm.voice.paused": "Escuta pausada",
  "brainstorm.voice.speaking": "{agent} está falando…",
  "brainstorm.voice.playback": "Voz de {agent}",
};

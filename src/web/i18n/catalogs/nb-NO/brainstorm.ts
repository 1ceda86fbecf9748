import type { EN_BRAINSTORM } from "../en/brainstorm";
import type { Translation } from "../join";

export const NB_BRAINSTORM: Translation<typeof EN_BRAINSTORM> = {
  "brainstorm.voice.turnOn": "Ring {agent}",
  "brainstorm.voice.turnOnTooltip": "Snakk i stedet for å skrive. {agent} jobber videre og svarer høyt.",
  "brainstorm.voice.turnOff": "Avslutt anropet",
  "brainstorm.voice.turnOffTooltip": "Avslutt anropet (Esc)",
  "brainstorm.voice.keyboard": "Skriv en melding",
  "brainstorm.voice.keyboardTooltip": "Skriv eller lim inn i stedet for å snakke",
  "brainstorm.voice.keyboardCloseTooltip": "Tilbake til å snakke (Esc)",
  "brainstorm.voice.paused": "Lytting på pause",
  "brainstorm.voice.speaking": "{agent} snakker…",
  "brainstorm.voice.playback": "{agent}s stemme",
};

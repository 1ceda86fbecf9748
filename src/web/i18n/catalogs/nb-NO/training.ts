import type { EN_TRAINING } from "../en/training";
import type { Translation } from "../join";

export const NB_TRAINING: Translation<typeof EN_TRAINING> = {
  "training.typing": "{agent} skriver…",
  "training.yourTurn": "Din tur: svar {agent}",
  "training.ownFolder": "mappen til {agent}",
  "training.composer.label": "Svar til {agent}",
};

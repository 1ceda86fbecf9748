import type { EN_TRAINING } from "../en/training";
import type { Translation } from "../join";

export const NB_TRAINING: Partial<Translation<typeof EN_TRAINING>> = {
  "training.yourTurn": "Din tur: svar {agent}",
  "training.ownFolder": "mappen til {agent}",
};

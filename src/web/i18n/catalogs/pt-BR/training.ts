/*
 * Brazilian Portuguese wording for a training conversation; "de {agent}" has no article, so it
 * suits names of either gender.
 */
import type { EN_TRAINING } from "../en/training";
import type { Translation } from "../join";

export const PT_TRAINING: Translation<typeof EN_TRAINING> = {
  "training.typing": "{agent} está digitando…",
  "training.yourTurn": "Sua vez: responda a {agent}",
  "training.ownFolder": "pasta de {agent}",
  "training.composer.label": "Responder a {agent}",
};

/*
 * Brazilian Portuguese labels for states of work. The adjectives are masculine singular, so they
 * don't fit beside a feminine noun such as "conversa".
 */
import type { EN_STATUS } from "../en/status";
import type { Translation } from "../join";

export const PT_STATUS: Translation<typeof EN_STATUS> = {
  "status.working": "Trabalhando",
  "status.needsYou": "Precisa de você",
  "status.done": "Concluído",
  "status.stopped": "Parou",
  "status.paused": "Pausado",
  "status.notResponding": "Sem resposta",
  "status.cancelled": "Cancelado",
  "status.lostContact": "Sem contato",
  "status.archived": "Arquivado",
  "status.queued": "Na fila",
};

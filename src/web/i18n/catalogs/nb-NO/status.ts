import type { EN_STATUS } from "../en/status";
import type { Translation } from "../join";

export const NB_STATUS: Translation<typeof EN_STATUS> = {
  "status.working": "Jobber",
  "status.needsYou": "Trenger deg",
  "status.done": "Ferdig",
  "status.stopped": "Stoppet",
  "status.paused": "På pause",
  "status.notResponding": "Svarer ikke",
  "status.cancelled": "Avbrutt",
  "status.lostContact": "Mistet kontakt",
  "status.archived": "Arkivert",
  "status.queued": "I kø",
};

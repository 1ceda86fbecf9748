import type { EN_WEB } from "../en/web";
import type { Translation } from "../join";

export const NB_WEB: Partial<Translation<typeof EN_WEB>> = {
  "web.sync.updating": "Oppdaterer…",
  "web.sync.lastUpdated": "Sist oppdatert {when}",
  "web.offline.lastSeen": "Sist sett {when}",
  "web.copy.placeholder": "Skrivebeskyttet mens Mivo ikke kan nås",
};

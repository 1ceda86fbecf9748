import type { EN_WEB } from "../en/web";
import type { Translation } from "../join";

export const PT_WEB: Partial<Translation<typeof EN_WEB>> = {
  "web.sync.lastUpdated": "Última atualização: {when}",
  "web.offline.title": "O Mivo no seu computador não está acessível",
  "web.offline.lastSeen": "Visto pela última vez: {when}",
  "web.copy.title": "Não foi possível acessar o Mivo no seu computador",
  "web.copy.placeholder": "Somente leitura enquanto o Mivo está indisponível",
  "web.connectorCallback.success": "Login concluído. Você pode voltar ao Mivo.",
};

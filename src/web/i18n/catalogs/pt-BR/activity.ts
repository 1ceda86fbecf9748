import type { EN_ACTIVITY } from "../en/activity";
import type { Translation } from "../join";

export const PT_ACTIVITY: Partial<Translation<typeof EN_ACTIVITY>> = {
  "activity.loadMore": "Carregar mais",
  "activity.search.count.one": "{count} resultado",
  "activity.search.count.other": "{count} resultados",
  "activity.filter.project": "Projeto",
  "activity.filter.allAgents": "Todos os colegas de equipe",
  "activity.filter.allStates": "Todos os status",
  "activity.column.chat": "Conversa",
  "activity.column.agent": "Colega de equipe",
  "activity.column.lastActivity": "Última atividade",
  "activity.scope.archived": "Arquivadas",
};

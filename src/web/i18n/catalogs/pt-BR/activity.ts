import type { EN_ACTIVITY } from "../en/activity";
import type { Translation } from "../join";

export const PT_ACTIVITY: Translation<typeof EN_ACTIVITY> = {
  "activity.title": "Atividade",
  "activity.body":
    "Todas as conversas com seus colegas de equipe e as tarefas agendadas que eles executaram, em todos os seus projetos.",
  "activity.personal": "Suas conversas pessoais",
  "activity.error": "Não foi possível carregar sua atividade.",
  "activity.loadMore": "Carregar mais",
  "activity.search.placeholder": "Buscar em conversas e mensagens",
  "activity.search.empty": "Nenhuma mensagem corresponde à sua busca.",
  "activity.search.failed": "A busca não foi concluída",
  "activity.search.count.one": "{count} resultado",
  "activity.search.count.other": "{count} resultados",
  "activity.filter.project": "Projeto",
  "activity.filter.agent": "Colega de equipe",
  "activity.filter.state": "Status",
  "activity.filter.allProjects": "Todos os projetos",
  "activity.filter.allAgents": "Todos os colegas de equipe",
  "activity.filter.allStates": "Todos os status",
  "activity.filter.clear": "Limpar filtros",
  "activity.filter.panel": "Filtros",
  "activity.table.label": "Conversas",
  "activity.column.chat": "Conversa",
  "activity.column.agent": "Colega de equipe",
  "activity.column.state": "Status",
  "activity.column.lastActivity": "Última atividade",
  "activity.scope.label": "Conversas exibidas",
  "activity.scope.chats": "Conversas",
  "activity.scope.archived": "Arquivadas",
  "activity.chats.empty": "Nenhuma conversa ainda.",
  "activity.archived.empty": "Nenhuma conversa arquivada.",
};

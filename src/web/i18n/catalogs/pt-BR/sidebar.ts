import type { EN_SIDEBAR } from "../en/sidebar";
import type { Translation } from "../join";

export const PT_SIDEBAR: Partial<Translation<typeof EN_SIDEBAR>> = {
  "sidebar.collapse": "Recolher barra lateral",
  "sidebar.expand": "Expandir barra lateral",
  "sidebar.needsYou": "Precisa de você",
  "sidebar.chatBadge":
    "{count, plural, =0 {Nada precisa de você} one {# item precisa de você} other {# itens precisam de você}}",
  "sidebar.coworkers": "Todos os colegas de equipe",
  "sidebar.showExplorer": "Mostrar no Explorador de Arquivos",
  "sidebar.showFinder": "Mostrar no Finder",
  "sidebar.showFileManager": "Mostrar no gerenciador de arquivos",
  "sidebar.draft": "Rascunho",
  "sidebar.report": "Feedback e problemas",
  "sidebar.helperCount": "{count, plural, one {# ajudante trabalhando} other {# ajudantes trabalhando}}",
  "sidebar.pinnedGroup": "Fixadas",
  "sidebar.personal": "Conversas diretas",
  "sidebar.newPersonalChatWith": "Iniciar uma conversa direta com {agent}",
  "sidebar.openProfile": "Abrir o perfil de {agent}",
  "sidebar.unreadThreads": "{count, plural, one {# conversa não lida} other {# conversas não lidas}}",
  "sidebar.rail.project":
    "{project}{count, plural, =0 {} one {: # item precisa de você} other {: # itens precisam de você}}",
  "sidebar.direct.empty.body": "Use Todos os colegas de equipe para começar uma.",
  "sidebar.projects.empty.title": "Nenhum projeto ainda.",
  "sidebar.projects.empty.body": "Crie um para começar.",
  "sidebar.helper.learning": "{agent} está aprendendo",
  "sidebar.helper.untitled": "Ajudante",
};

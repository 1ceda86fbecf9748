/*
 * Brazilian Portuguese wording for the sidebar: its controls, project and direct conversation
 * groups, unread and attention counts, empty states and phone navigation. Counts are passed as
 * numbers and the plural blocks choose the wording.
 */
import type { EN_SIDEBAR } from "../en/sidebar";
import type { Translation } from "../join";

/**
 * sidebar.rail.project adds nothing for a count of 0, so only the project's name remains; 2 gives
 * the name followed by ": 2 itens precisam de você". Without the =0 branch, Portuguese would put 0
 * under "one". sidebar.direct.empty.body quotes the text of sidebar.coworkers, so renaming that
 * entry means changing both. "Fixadas" is feminine plural to agree with "conversas".
 */
export const PT_SIDEBAR: Translation<typeof EN_SIDEBAR> = {
  "sidebar.collapse": "Recolher barra lateral",
  "sidebar.expand": "Expandir barra lateral",
  "sidebar.resize": "Redimensionar barra lateral",
  "sidebar.chatBadge":
    "{count, plural, =0 {Nada precisa de você} one {# item precisa de você} other {# itens precisam de você}}",
  "sidebar.newChat": "Nova conversa",
  "sidebar.allProjects": "Todos os projetos",
  "sidebar.coworkers": "Todos os colegas de equipe",
  "sidebar.activity": "Atividade",
  "sidebar.account": "Configurações",
  "sidebar.showExplorer": "Mostrar no Explorador de Arquivos",
  "sidebar.showFinder": "Mostrar no Finder",
  "sidebar.showFileManager": "Mostrar no gerenciador de arquivos",
  "sidebar.copyFolderPath": "Copiar caminho da pasta",
  "sidebar.copyFolderFailed": "Não foi possível copiar o caminho da pasta.",
  "sidebar.draft": "Rascunho",
  "sidebar.report": "Feedback e problemas",
  "sidebar.helperCount": "{count, plural, one {# ajudante trabalhando} other {# ajudantes trabalhando}}",
  "sidebar.pinnedGroup": "Fixadas",
  "sidebar.projectGroup": "Projetos",
  "sidebar.personal": "Conversas diretas",
  "sidebar.newPersonalChatWith": "Iniciar uma conversa direta com {agent}",
  "sidebar.openProfile": "Abrir o perfil de {agent}",
  "sidebar.unreadThreads": "{count, plural, one {# conversa não lida} other {# conversas não lidas}}",
  "sidebar.rail.project":
    "{project}{count, plural, =0 {} one {: # item precisa de você} other {: # itens precisam de você}}",
  "sidebar.direct.empty.title": "Nenhuma conversa direta ainda.",
  "sidebar.direct.empty.body": "Use Todos os colegas de equipe para começar uma.",
  "sidebar.projects.empty.title": "Nenhum projeto ainda.",
  "sidebar.projects.empty.body": "Crie um para começar.",
  "sidebar.helper.learning": "{agent} está aprendendo",
  "sidebar.helper.untitled": "Ajudante",
  "sidebar.phone.label": "Navegação principal",
  "sidebar.phone.more": "Mais",
};

import type { EN_NEW_CHAT } from "../en/new-chat";
import type { Translation } from "../join";

export const PT_NEW_CHAT: Partial<Translation<typeof EN_NEW_CHAT>> = {
  "newChat.threadBody":
    "{agent}, que lidera o projeto, lê todas as mensagens, usa a memória do projeto e chama outros colegas de equipe. Para falar com outra pessoa, use @menção.",
  "newChat.title": "Nova conversa",
  "newChat.lead": "Líder",
  "newChat.inThread": "Nesta conversa",
  "newChat.mentionHint":
    "Enter menciona a pessoa. Sem uma menção, sua mensagem vai para {agent}, que lidera a conversa.",
  "newChat.mentionPlaceholder": "Envie uma mensagem para {agent}, ou digite @ para mencionar alguém",
  "newChat.threadHeading": "Comece uma conversa em {project}",
  "newChat.selectionPending.title": "A escolha automática de app de IA está pausada",
  "newChat.ineligible.autoSignIn": "Login necessário para {engines}",
  "newChat.ineligible.title":
    "{agent} trabalha com o {engine}, mas no momento não há login ativo no {engine}.",
  "newChat.ineligible.logIn": "Fazer login no {engine}",
  "newChat.ineligible.openEngines": "Abrir Apps de IA",
  "newChat.ineligible.disabled": "Este app de IA está desativado",
  "newChat.ineligible.notFound": "O Mivo não encontra este app de IA. Confira Apps de IA, em Configurações.",
  "newChat.noEnabled.title": "Nenhum app de IA ativado está disponível",
  "newChat.modelUnavailable.body":
    "Mivo não conseguiu escolher um modelo automaticamente. Confira a escolha do app de IA e do modelo e tente de novo.",
  "newChat.modelUnavailable.engine": "Escolha outro modelo para {engine}.",
  "newChat.engineOptions.failed.title": "Não foi possível carregar as opções de app de IA de {agent}.",
  "newChat.namedSkillMissing.title": "Mivo não encontrou a tarefa treinada “{skill}”",
  "newChat.skillMissing.title": "Mivo não encontrou uma tarefa treinada para este colega",
  "newChat.draftSaveFailed.title": "Mivo não conseguiu salvar sua mensagem",
};

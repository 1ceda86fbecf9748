/*
 * Supplies the Portuguese wording for starting a chat: headings, mention hints, the choice of AI
 * app and model, and the reasons a chat can't start or be saved. Failures mostly come as a
 * `.title` and `.body` pair meant to be read together, the title naming what went wrong and the
 * body telling the user what to do next. Keys are flat strings, not paths: `newChat.mentionHint`
 * is a text of its own and also the beginning of `newChat.mentionHint.teammate`, so the table
 * can't be turned into nested objects without renaming one of them.
 */
import type { EN_NEW_CHAT } from "../en/new-chat";
import type { Translation } from "../join";

/**
 * Failure bodies must keep saying whether the chat exists. `saveFailed` says it has started and
 * that a retry won't begin another, while `filesFailed`, `skillsFailed`, `leadSaveFailed` and
 * `draftSaveFailed` say it hasn't. For a lost project folder, `webBody` sends the user to their
 * computer to pick the new place, whereas `body` offers the choice directly. The `direct` notes
 * cover three usual setups: the engine's default model, a named model, or Mivo choosing the app.
 * `autoSignIn` takes `{engines}`, unlike the neighbours that take `{engine}`; a placeholder name
 * must match the value passed in.
 */
export const PT_NEW_CHAT: Translation<typeof EN_NEW_CHAT> = {
  "newChat.threadBody":
    "{agent}, que lidera o projeto, lê todas as mensagens, usa a memória do projeto e chama outros colegas de equipe. Para falar com outra pessoa, use @menção.",
  "newChat.heading": "Nova conversa com {agent}",
  "newChat.body":
    "Diga a {agent} do que você precisa com suas palavras, como pediria a um colega. Ou escolha abaixo uma das tarefas que {agent} já sabe fazer.",
  "newChat.held": "Será enviada quando o Mivo estiver pronto",
  "newChat.lead": "Responsável",
  "newChat.searchCoworkers": "Encontrar um colega de equipe",
  "newChat.inThread": "Nesta conversa",
  "newChat.bringIntoThread": "Trazer para esta conversa",
  "newChat.noCoworkers": "Nenhum colega de equipe encontrado",
  "newChat.mentionHint":
    "Enter menciona a pessoa. Sem uma menção, sua mensagem vai para {agent}, que lidera a conversa.",
  "newChat.mentionHint.teammate": "Enter menciona a pessoa. Sem uma menção, sua mensagem vai para {agent}.",
  "newChat.mentionPlaceholder": "Escreva para {agent} ou use @ para mencionar alguém",
  "newChat.threadHeading": "Comece uma conversa em {project}",
  "newChat.selectionPending.title": "A escolha automática de app de IA está pausada",
  "newChat.ineligible.selectionPending":
    "O Mivo não conseguiu aplicar sua escolha de apps de IA. A escolha automática fica pausada até o Mivo poder usar somente os apps de IA que você escolheu. Confira suas configurações e tente novamente.",
  "newChat.ineligible.autoSignIn": "Login necessário para {engines}",
  "newChat.ineligible.title":
    "{agent} trabalha com o {engine}, mas no momento não há login ativo no {engine}.",
  "newChat.ineligible.body":
    "Faça login para iniciar esta conversa. Ou escolha outro app de IA para ela, abaixo da caixa de mensagem.",
  "newChat.ineligible.logIn": "Fazer login no {engine}",
  "newChat.ineligible.openEngines": "Abrir Apps de IA",
  "newChat.ineligible.disabled": "Este app de IA está desativado",
  "newChat.ineligible.unconnected": "Este app de IA está instalado, mas ainda não está conectado ao Mivo",
  "newChat.ineligible.notInstalled": "Este app de IA não está instalado",
  "newChat.ineligible.unhealthy": "Este app de IA não está respondendo",
  "newChat.ineligible.loggedOut": "Faça login neste app de IA primeiro",
  "newChat.ineligible.rateLimited": "Você atingiu seu limite deste app de IA por enquanto",
  "newChat.ineligible.missingCapability": "Este app de IA não consegue fazer este trabalho",
  "newChat.ineligible.notFound": "O Mivo não encontra este app de IA. Confira Apps de IA, em Configurações.",
  "newChat.noEnabled.title": "Nenhum app de IA ativado está disponível",
  "newChat.noEnabled.body":
    "Ative um app de IA em Configurações, confira se você fez login e tente novamente.",
  "newChat.modelUnavailable.body":
    "O Mivo não conseguiu escolher um modelo automaticamente. Confira a escolha do app de IA e do modelo e tente de novo.",
  "newChat.modelUnavailable.engine": "Escolha outro modelo para {engine}.",
  "newChat.direct.note":
    "A escolha feita aqui vale só para esta conversa. Normalmente, {agent} usa o modelo padrão do {engine}. Modelos desativados em Configurações não aparecem aqui.",
  "newChat.direct.noteWithModel":
    "Isto muda só esta conversa. Normalmente, {agent} usa o {engine} com {model}.",
  "newChat.direct.routedNote":
    "Isto muda só esta conversa. Normalmente, o Mivo escolhe um app de IA para {agent}.",
  "newChat.engineChip.label": "App de IA e modelo: {choice}",
  "newChat.engineChip.dialog": "Escolha um app de IA e um modelo",
  "newChat.engineChip.failed": "As opções não foram carregadas",
  "newChat.engineOptions.failed.title": "Não foi possível carregar as opções de app de IA de {agent}.",
  "newChat.engineOptions.failed.body": "Você ainda pode enviar sua mensagem.",
  "newChat.filesFailed.title": "O Mivo não conseguiu ler as instruções deste colega de equipe",
  "newChat.filesFailed.body":
    "A conversa não começou. Tente novamente para ler as instruções, a memória e as tarefas treinadas instaladas do colega de equipe.",
  "newChat.namedSkillMissing.title": "Mivo não encontrou a tarefa treinada “{skill}”",
  "newChat.skillMissing.title": "Mivo não encontrou uma tarefa treinada para este colega",
  "newChat.skillFolderMissing.title": "Mivo não encontrou a pasta de tarefas treinadas deste colega",
  "newChat.skillsFailed.title": "O Mivo não conseguiu carregar as tarefas treinadas deste colega",
  "newChat.skillsFailed.body": "A conversa não começou.",
  "newChat.saveFailed.title": "O Mivo não conseguiu salvar esta conversa",
  "newChat.saveFailed.body":
    "Sua conversa já começou. Tente novamente para salvá-la e abri-la; o Mivo não vai iniciar outra.",
  "newChat.unavailable.title": "Esta conversa não está disponível",
  "newChat.unavailable.body":
    "Abra um projeto na barra lateral e escolha um dos colegas de equipe dele para iniciar uma conversa.",
  "newChat.personalFolderMissing.title": "O Mivo não encontrou a pasta desta conversa",
  "newChat.personalFolderMissing.body":
    "Seu rascunho continua aqui. O Mivo pode criar uma nova pasta e tentar novamente.",
  "newChat.personalFolderMissing.retry": "Criar pasta e tentar novamente",
  "newChat.projectFolderMissing.webBody":
    "Talvez ela tenha sido movida, renomeada ou excluída. Abra o Mivo no seu computador para escolher onde a pasta está agora e tente novamente.",
  "newChat.projectFolderMissing.title": "O Mivo não encontrou a pasta deste projeto",
  "newChat.projectFolderMissing.body":
    "Talvez ela tenha sido movida, renomeada ou excluída. Escolha onde a pasta está agora ou tente novamente quando ela estiver de volta.",
  "newChat.folderFailed.title": "O Mivo não pode trabalhar nesta pasta",
  "newChat.folderFailed.body":
    "Talvez a pasta tenha sido movida ou excluída. Escolha outra pasta ou tente novamente.",
  "newChat.leadSaveFailed.title": "O Mivo não conseguiu salvar o responsável pelo projeto",
  "newChat.leadSaveFailed.body":
    "A conversa não começou. Tente novamente para salvar o responsável pelo projeto e enviar sua mensagem.",
  "newChat.personal.openFolder": "Abrir pasta da conversa",
  "newChat.personal.openFailed": "O Mivo não conseguiu abrir a pasta desta conversa. Tente novamente.",
  "newChat.draftSaveFailed.title": "O Mivo não conseguiu salvar sua mensagem",
  "newChat.draftSaveFailed.body":
    "Sua conversa não começou. Tente novamente para salvar sua mensagem e iniciar a conversa.",
};

/*
 * Turns failures into Brazilian Portuguese titles and advice, covering folders, sign-in, startup,
 * low disk or memory, usage limits and commands that did not go through. Most entries pair a title
 * saying what happened with a body saying what to do next, though some, such as the attachment
 * ones, have just a body. Under errors.command, the middle segment names the failure, and a
 * further segment such as start narrows it to one situation. Bodies often state whether the
 * message was sent or kept, so each must match what really happened on the path that shows it.
 */
import type { EN_ERRORS } from "../en/errors";
import type { Translation } from "../join";

/**
 * Limit texts vary by moment and date: "começar" is for a chat not yet begun, "continuar" for one
 * under way, and the On and backOn forms add {date} to the {time} that the At forms use alone. The
 * thisFolder value is a lower-case fragment that fits {folder} in cwd_not_allowed.body, giving
 * "Selecione esta pasta novamente"; it would not fit after "A pasta" in runner_cwd_missing. In
 * unknown.title, any code except the literal word hidden selects "other" and shows the general
 * sentence without the code. {agent} stands without an article, so names of either gender read
 * correctly.
 */
export const PT_ERRORS: Translation<typeof EN_ERRORS> = {
  "errors.engine.rateLimited.quota.title": "O {engine} está sem cota",
  "errors.engine.rateLimited.quota.backOn": "A cota volta em {date} às {time}.",
  "errors.engine.rateLimited.quota.backAt": "A cota volta às {time}.",
  "errors.engine.rateLimited.quota.alternatives": "Você pode usar {engines} agora.",
  "errors.command.claude_update_required.title": "O Claude Code precisa de uma atualização",
  "errors.command.claude_update_required.body":
    "Esta conversa precisa do Claude Code 2.1.295 ou posterior para aplicar os limites da pasta.",
  "errors.command.attachmentStaging.body":
    "O Mivo não conseguiu preparar os anexos. Sua mensagem não foi enviada. Tente novamente.",
  "errors.command.attachmentRunnerUpdate.body":
    "Para enviar este arquivo, atualize o Mivo no computador em que esta conversa roda.",
  "errors.command.attachmentOriginalFolder.body":
    "Escolha a pasta original desta conversa e tente enviar novamente.",
  "errors.command.attachmentCopyUnreadable.body":
    "O Mivo não conseguiu ler a cópia que tem deste arquivo. Sua mensagem não foi enviada. Remova o arquivo e anexe-o novamente.",
  "errors.command.attachmentDestinationUnwritable.body":
    "O Mivo não conseguiu fazer uma cópia de um anexo, então sua mensagem não foi enviada. Seus anexos continuam no rascunho. Tente novamente.",
  "errors.command.onboarding_required.title": "Conclua a configuração da sua conta Mivo",
  "errors.command.onboarding_required.body":
    "Conclua primeiro a configuração da sua conta Mivo: abra o app do Mivo no computador, entre na sua conta e tente novamente.",
  "errors.command.auto_model_frontier.title": "Escolha um modelo para este colega de equipe",
  "errors.command.auto_model_frontier.body":
    "Mivo não encontrou um modelo adequado automaticamente. O modelo padrão do app de IA é frontier, e Auto não o usa. Escolha um modelo no perfil de {agent} e tente novamente.",
  "errors.folder.title": "O Mivo não conseguiu usar essa pasta",
  "errors.folder.network":
    "Esta pasta está em uma unidade de rede. O Mivo só trabalha com pastas deste computador.",
  "errors.folder.unreadable":
    "O Mivo não conseguiu ler esta pasta. Se você escolheu um atalho ou link, escolha diretamente a pasta de destino. Caso contrário, escolha outra pasta.",
  "errors.folder.notFolder": "Solte uma pasta, não um arquivo.",
  "errors.folder.openFailed": "O Mivo não conseguiu abrir esta pasta no seu computador. Tente novamente.",
  "errors.folder.moved": "Esta pasta não está mais lá. Ela pode ter sido movida, renomeada ou excluída.",
  "errors.folder.refused": "O Mivo só abre a pasta do próprio projeto.",
  "errors.folder.failed": "Algo deu errado ao escolher a pasta. Tente novamente.",
  "errors.folder.forbidden":
    "O Mivo no seu computador não pode abrir esta pasta pelo navegador. Escolha outra.",
  "errors.folder.missing": "Esta pasta não existe mais. Escolha outra.",
  "errors.folder.chooseAgain": "Escolher pasta",
  "errors.signIn.failed": "O login não foi concluído. Tente novamente.",
  "errors.signIn.emailRequired":
    "No serviço que você usa para entrar, deixe um e-mail visível e verificado. Depois, entre novamente.",
  "errors.signIn.secureStorage":
    "O Mivo precisa do armazenamento seguro do sistema para salvar seu login. Ative-o e tente novamente.",
  "errors.signIn.title": "O login não foi concluído",
  "errors.screen.title": "Não foi possível mostrar esta tela",
  "errors.appData.title": "Não foi possível abrir sua configuração",
  "errors.appData.body":
    "Sua configuração salva ainda não está disponível. Tente novamente ou relate o problema para podermos ajudar.",
  "errors.runtimeOutdated.title": "Atualize o Mivo",
  "errors.runtimeOutdated.body":
    "A parte do Mivo que roda em segundo plano neste computador é mais antiga que este app. Atualize o Mivo e tente novamente.",
  "errors.runtimeOutdated.update": "Atualizar o Mivo",
  "errors.runtime.startFailed.title": "O Mivo não conseguiu iniciar",
  "errors.runtime.startFailed.body":
    "Algo neste computador impediu o Mivo de iniciar em segundo plano. Tente novamente. Se continuar acontecendo, reinicie o computador.",
  "errors.outOfResources.disk.title": "Seu computador está sem espaço em disco",
  "errors.outOfResources.disk.body": "Libere espaço e tente novamente.",
  "errors.outOfResources.memory.title": "Seu computador está com pouca memória disponível",
  "errors.outOfResources.memory.body": "Feche alguns apps e tente novamente.",
  "errors.engine.rateLimited.title": "Você atingiu seu limite do {engine} por enquanto",
  "errors.engine.rateLimited.body":
    "Seu plano do {engine} só permite um certo uso por vez. {agent} pode continuar quando o limite for renovado. Depois, envie uma mensagem.",
  "errors.engine.rateLimited.resetsAt": "Ele é renovado às {time}.",
  "errors.engine.rateLimited.resetsOn": "Ele é renovado em {date} às {time}.",
  "errors.engine.rateLimited.start.body":
    "Seu plano do {engine} só permite um certo uso por vez. {agent} pode começar quando o limite for renovado.",
  "errors.engine.rateLimited.several.title": "Você atingiu seus limites em {engines} por enquanto",
  "errors.engine.rateLimited.several.body":
    "Cada plano só permite um certo uso por vez. {agent} pode continuar quando um dos limites for renovado. Depois, envie uma mensagem.",
  "errors.engine.rateLimited.several.resetsAt": "O primeiro limite é renovado às {time}.",
  "errors.engine.rateLimited.several.resetsOn": "O primeiro limite é renovado em {date} às {time}.",
  "errors.engine.rateLimited.several.start.body":
    "Cada plano só permite um certo uso por vez. {agent} pode começar quando um dos limites for renovado.",
  "errors.queueFull.title": "{agent} tem {count, plural, one {# mensagem} other {# mensagens}} para ler",
  "errors.queueFull.body": "{agent} lê uma de cada vez, na ordem. Espere um pouco antes de enviar mais.",
  "errors.session.stopped.title": "{agent} parou antes de terminar.",
  "errors.session.stopped.body":
    "Nada se perdeu: tudo até a última etapa está salvo. Envie uma mensagem para {agent} continuar.",
  "errors.command.folderMissing.title": "O Mivo não encontrou a pasta deste projeto",
  "errors.command.folderMissing.body":
    "Talvez ela tenha sido movida, renomeada ou excluída. Escolha onde a pasta está agora e envie sua mensagem novamente. {agent} mantém o histórico desta conversa.",
  "errors.command.folderMissing.webBody":
    "Talvez ela tenha sido movida, renomeada ou excluída. Abra o Mivo no seu computador para escolher onde a pasta está agora e envie sua mensagem novamente.",
  "errors.command.invalid_params.title": "O Mivo não conseguiu enviar isso para {agent}",
  "errors.command.invalid_params.body": "Tente enviar para {agent} novamente.",
  "errors.command.messageTooLong.title": "Esta mensagem é longa demais para {agent}",
  "errors.command.messageTooLong.body": "Encurte a mensagem ou envie-a em partes.",
  "errors.command.forbidden.title": "O Mivo não tem permissão para fazer isso por {agent}",
  "errors.command.forbidden.body":
    "O Mivo só pode fazer isso em conversas que controla, incluindo a de {agent}.",
  "errors.command.runtime_unreachable.title":
    "O Mivo não conseguiu acessar o serviço em segundo plano para {agent}",
  "errors.command.runtime_unreachable.body":
    "Tente novamente. Se o problema persistir, reinicie o Mivo para {agent} continuar.",
  "errors.command.unsent.title": "Sua mensagem ainda não foi enviada",
  "errors.command.unsent.body":
    "O serviço em segundo plano do Mivo ficou fora do ar por um momento. Tente novamente para enviá-la.",
  "errors.command.cwd_not_allowed.title": "O Mivo não pode usar essa pasta para {agent}",
  "errors.command.cwd_not_allowed.body":
    "Selecione {folder} novamente no seletor de pastas antes de iniciar {agent}. Tentar novamente não concede acesso.",
  "errors.command.cwd_not_allowed.thisFolder": "esta pasta",
  "errors.command.harness_not_found.title": "O app de IA de {agent} não está configurado",
  "errors.command.harness_not_found.body": "Confira a página Apps de IA e deixe {agent} tentar de novo.",
  "errors.command.harness_disabled.title": "O app de IA de {agent} está desativado",
  "errors.command.harness_disabled.body": "Ative-o em Apps de IA e deixe {agent} tentar de novo.",
  "errors.command.session_limit_reached.title": "Há conversas demais em andamento ao mesmo tempo",
  "errors.command.session_limit_reached.body": "{agent} pode continuar assim que uma delas terminar.",
  "errors.command.session_not_found.title": "O Mivo não encontrou esta conversa com {agent}",
  "errors.command.session_not_found.body":
    "Talvez ela tenha sido removida. Volte e abra a conversa com {agent} novamente.",
  "errors.command.invalid_state.title": "O Mivo não conseguiu concluir essa ação.",
  "errors.command.invalid_state.body": "Relate o problema para podermos investigar.",
  "errors.command.permission_not_found.title": "Essa solicitação de {agent} já foi encerrada",
  "errors.command.permission_not_found.body": "Não há mais nada para aprovar. {agent} já seguiu em frente.",
  "errors.command.noAdapter.title": "O app de IA de {agent} não está conectado ao Mivo",
  "errors.command.noAdapter.body": "Conecte-o na página Apps de IA e deixe {agent} tentar novamente.",
  "errors.command.harness_not_installed.title": "O app de IA de {agent} não está instalado",
  "errors.command.harness_not_installed.body":
    "Instale-o na página Apps de IA e deixe {agent} tentar de novo.",
  "errors.command.harness_error.title": "O app de IA de {agent} teve um problema",
  "errors.command.harness_error.body": "Tente novamente para {agent} continuar.",
  "errors.command.harness_error.start.title": "O app de IA de {agent} não conseguiu iniciar",
  "errors.command.harness_error.start.body": "Tente novamente em instantes.",
  "errors.command.harness_error.start.managedMcpPolicy.body":
    "As configurações do Claude da sua organização bloqueiam as ferramentas de que o Mivo precisa, então o Claude não pode iniciar aqui. Peça à equipe de TI para permitir o Mivo ou escolha outro app de IA.",
  "errors.command.harness_error.start.codexSandboxPolicy.body":
    "As configurações do Codex da sua organização não permitem o acesso total de que o Mivo precisa, então o Codex não pode iniciar aqui. Fale com a equipe de TI ou escolha outro app de IA.",
  "errors.command.session_busy.title": "{agent} já está com a fila cheia",
  "errors.command.session_busy.body":
    "{agent} lê as mensagens em espera na ordem. Espere um pouco antes de enviar mais.",
  "errors.command.internal_error.title": "Algo deu errado na comunicação com {agent}",
  "errors.command.internal_error.body": "Tente novamente. Se continuar acontecendo, reinicie o Mivo.",
  "errors.command.unknown.title":
    "{code, select, other {O Mivo não conseguiu fazer isso por {agent}. Tente novamente.} hidden {{code}}}",
  "errors.command.unknown.body": "Tente novamente com {agent} em instantes.",
  "errors.command.harness_feature_unavailable.title": "Falta um recurso necessário neste app de IA",
  "errors.command.harness_feature_unavailable.body":
    "Escolha outro app de IA para o uso do navegador ou do computador.",
  "errors.command.runner_cwd_missing.body":
    "A pasta {folder} não existe em {computer}; escolha outra pasta nesse computador.",
  "errors.command.runner_cwd_not_allowed.body":
    "Mivo não tem permissão para usar {folder} em {computer}; escolha outra pasta ou permita o acesso nesse computador.",
};

import type { EN_ERRORS } from "../en/errors";
import type { Translation } from "../join";

export const PT_ERRORS: Partial<Translation<typeof EN_ERRORS>> = {
  "errors.engine.rateLimited.quota.title": "O {engine} está sem cota",
  "errors.engine.rateLimited.quota.backOn": "A cota volta em {date} às {time}.",
  "errors.engine.rateLimited.quota.backAt": "A cota volta às {time}.",
  "errors.engine.rateLimited.quota.alternatives": "Você pode usar {engines} agora.",
  "errors.command.claude_update_required.title": "O Claude Code precisa de uma atualização",
  "errors.command.claude_update_required.body":
    "Esta conversa precisa do Claude Code 2.1.295 ou posterior para aplicar os limites da pasta.",
  "errors.command.onboarding_required.title": "Conclua a configuração da sua conta Mivo",
  "errors.command.auto_model_frontier.body":
    "Mivo não encontrou um modelo adequado automaticamente. O modelo padrão do app de IA é frontier, e Auto não o usa. Escolha um modelo no perfil de {agent} e tente novamente.",
  "errors.appData.title": "Não foi possível abrir sua configuração",
  "errors.runtimeOutdated.title": "Atualize o Mivo",
  "errors.runtimeOutdated.body":
    "A parte do Mivo que roda em segundo plano neste computador é mais antiga que este app. Atualize o Mivo e tente novamente.",
  "errors.runtimeOutdated.update": "Atualizar o Mivo",
  "errors.outOfResources.disk.title": "Seu computador está sem espaço em disco",
  "errors.outOfResources.memory.title": "Seu computador está com pouca memória disponível",
  "errors.engine.rateLimited.title": "Você atingiu seu limite do {engine} por enquanto",
  "errors.engine.rateLimited.body":
    "Seu plano do {engine} só permite um certo uso por vez. {agent} pode continuar quando o limite for renovado. Depois, envie uma mensagem.",
  "errors.engine.rateLimited.resetsAt": "Ele é renovado às {time}.",
  "errors.engine.rateLimited.resetsOn": "Ele é renovado em {date} às {time}.",
  "errors.engine.rateLimited.several.title": "Você atingiu seus limites em {engines} por enquanto",
  "errors.queueFull.title": "{agent} tem {count, plural, one {# mensagem} other {# mensagens}} para ler",
  "errors.command.forbidden.body":
    "O Mivo só pode fazer isso em conversas que controla, incluindo a de {agent}.",
  "errors.command.runtime_unreachable.title":
    "O Mivo não conseguiu acessar o serviço em segundo plano para {agent}",
  "errors.command.cwd_not_allowed.body":
    "Selecione {folder} novamente no seletor de pastas antes de iniciar {agent}. Tentar novamente não concede acesso.",
  "errors.command.cwd_not_allowed.thisFolder": "esta pasta",
  "errors.command.harness_not_found.title": "O app de IA de {agent} não está configurado",
  "errors.command.harness_not_installed.body":
    "Instale-o na página Apps de IA e deixe {agent} tentar de novo.",
  "errors.command.harness_error.start.managedMcpPolicy.body":
    "As configurações do Claude da sua organização bloqueiam as ferramentas de que o Mivo precisa, então o Claude não pode iniciar aqui. Peça à equipe de TI para permitir o Mivo ou escolha outro app de IA.",
  "errors.command.session_busy.title": "{agent} já está com a fila cheia",
  "errors.command.unknown.title":
    "{code, select, other {O Mivo não conseguiu fazer isso por {agent}. Tente novamente.} hidden {{code}}}",
  "errors.command.runner_cwd_missing.body":
    "A pasta {folder} não existe em {computer}; escolha outra pasta nesse computador.",
  "errors.command.runner_cwd_not_allowed.body":
    "Mivo não tem permissão para usar {folder} em {computer}; escolha outra pasta ou permita o acesso nesse computador.",
};

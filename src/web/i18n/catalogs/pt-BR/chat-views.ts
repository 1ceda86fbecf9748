import type { EN_CHAT_VIEWS } from "../en/chat-views";
import type { Translation } from "../join";

export const PT_CHAT_VIEWS: Partial<Translation<typeof EN_CHAT_VIEWS>> = {
  "chat.continuation.noApp.missing": "{engine} não está instalado; escolha outro aplicativo de IA.",
  "chat.continuation.noApp.disabled": "{engine} está desativado; ative-o em Configurações.",
  "chat.continuation.noApp.capability":
    "{engine} não consegue fazer este trabalho; escolha outro aplicativo de IA.",
  "chat.continuation.noApp.unselected": "Selecione {engine} em Configurações para continuar.",
  "chat.question.title": "Uma pergunta para você",
  "chat.question.single": "Uma opção",
  "chat.question.multiple": "Uma ou mais opções",
  "chat.question.confirmInChrome": "Confirme no Chrome",
  "chat.question.step": "{index} de {count}",
  "chat.question.review": "Confira suas respostas",
  "chat.question.changeLabel": "Alterar a resposta para “{question}”",
  "chat.question.sending": "Enviando…",
  "chat.question.other": "Outra resposta",
  "chat.question.required": "Obrigatória",
  "chat.question.minSelections": "Escolha pelo menos {count}.",
  "chat.question.maxSelections": "Escolha no máximo {count}.",
  "chat.question.minLength": "Cada resposta precisa de pelo menos {count} caracteres.",
  "chat.question.maxLength": "Cada resposta pode ter no máximo {count} caracteres.",
  "chat.question.freeText": "Digite sua resposta.",
  "chat.code.paste": "Comando copiado. Cole no terminal e pressione Enter quando quiser executar.",
  "chat.code.automationUsage":
    "O Mivo abre o Terminal com um comando pronto para você revisar. O comando só é executado quando você pressiona Enter.",
  "chat.continuation.quota.body":
    "O app de IA atingiu o limite de uso. O Mivo está se preparando para continuar esta conversa com outro app de IA.",
  "chat.switch.quota": "{engine} ficou sem cota",
  "chat.switch.open": "Abrir resumo da transição",
  "chat.switch.source": "O app de IA",
  "chat.views.open": "Abrir visualização",
  "chat.views.frameTitle": "Visualização ao vivo: {title}",
  "chat.views.report": "Relatar problema",
  "chat.views.ready": "Pronta",
  "chat.views.updated": "Atualizada",
  "chat.views.groupCount": "{count, plural, other {# arquivos}}",
  "chat.views.fileFailed": "Não foi possível carregar {title}",
  "chat.views.unsupported.title": "Este navegador não pode abrir visualizações ao vivo",
  "chat.views.unsupported.body":
    "Abra esta conversa no Chrome do tablet Android ou use o Mivo no computador.",
  "chat.views.edit.editor": "Texto em Markdown",
  "chat.views.edit.readOnly.file":
    "É um atalho, tem detalhes extras do arquivo que o Mivo perderia ou está marcado como somente leitura.",
  "chat.views.edit.readOnly.encoding": "Não é texto UTF-8 simples.",
  "chat.views.edit.readOnly.size": "É maior que 2 MB.",
  "chat.views.edit.readOnly.type": "Somente arquivos Markdown podem ser editados.",
  "chat.views.edit.refused.size": "O arquivo ficaria maior que 2 MB. Encurte o texto e tente novamente.",
  "chat.views.edit.failed.title": "Não foi possível salvar",
  "chat.views.inactive.title": "Abra esta visualização para ativá-la",
  "chat.views.inactive.body": "Duas visualizações já estão ativas. Abrir esta substitui uma delas.",
  "chat.fileRequest.body":
    "{agent} não consegue abrir o local onde ele está salvo. Escolha o arquivo e {agent} continua.",
  "chat.mivoTools.unavailable":
    "O Mivo não conseguiu conectar suas ferramentas neste chat. Tente novamente para reconectar.",
  "chat.mivoTools.cursorPolicy":
    "As configurações da sua equipe no Cursor bloqueiam as ferramentas do Mivo nesta conversa.",
  "chat.antigravityBackgroundStopped": "Mivo interrompeu o trabalho em segundo plano do Antigravity.",
  "chat.modelFallback": "{model} não funciona no modo {mode}, então o Mivo vai escolher o modelo.",
  "chat.sendAgain.attachmentGone":
    "Um anexo não está mais disponível. Anexe-o novamente para enviar esta mensagem.",
  "chat.delete.title": "Excluir “{title}”?",
  "chat.switchFailed.body": "{agent} continua no {current}. Sua conversa está salva.",
  "chat.modelFailed.body": "{agent} continua no {current}.",
  "chat.details.title": "Detalhes da conversa",
  "chat.details.lead": "Líder",
  "chat.details.viewWhen": "Visualização · feita {when}",
  "chat.details.limitsText":
    "{count, plural, one {# limite vale} other {# limites valem}} em {project}. {agent} pergunta antes de qualquer coisa fora {count, plural, one {dele} other {deles}}.",
  "chat.details.limitsNone": "Nenhum limite vale em {project}.",
  "chat.details.afterLimit": "Depois de um limite de uso",
  "chat.details.afterLimitTitle": "Continua sozinha",
  "chat.details.afterLimitText":
    "Quando o limite de um app de IA é renovado, o Mivo pede para {agent} continuar nesta conversa.",
  "chat.details.afterLimitOff": "Desativar",
  "chat.mode.heading": "Permissões de {agent}",
  "chat.mode.auto.body":
    "{agent} segue em frente e ainda pergunta antes de tudo que seus limites marcam como “perguntar antes”.",
  "chat.mode.yoloConfirm.title": "Deixar {agent} agir sem perguntar nesta conversa?",
  "chat.proposal.title": "{agent} sugere {count, plural, one {# coisa} other {# coisas}}",
  "chat.proposal.approve": "{count, plural, one {Aprovar} other {Aprovar tudo}}",
  "chat.proposal.dismissed":
    "Você deixou {count, plural, one {a sugestão} other {as # sugestões}} de {agent} para depois.",
  "chat.proposal.applying": "Configurando {count, plural, one {# coisa} other {# coisas}}…",
  "chat.proposal.partial":
    "{done} de {count, plural, one {# coisa está pronta} other {# coisas estão prontas}}",
  "chat.proposal.applied":
    "Pronto: {count, plural, one {# coisa está configurada} other {# coisas estão configuradas}}",
  "chat.proposal.completeSummary":
    "Proposta concluída · {count, plural, one {# item configurado} other {# itens configurados}}",
  "chat.proposal.folderStep": "Pasta {index} de {count}",
  "chat.proposal.folderBody":
    "{agent} sugeriu {folder}. Escolha essa pasta na próxima janela para seus colegas trabalharem nela. Você pode escolher outra pasta.",
  "chat.proposal.project": "Novo projeto · pasta {folder}, você confirma primeiro",
  "chat.proposal.teammate": "Novo colega · {instructions} · começa sem limites",
  "chat.proposal.teammateLimits":
    "Novo colega · {instructions} · {count, plural, one {# limite} other {# limites}}",
  "chat.proposal.change": "Alteração em {name} · {instructions}",
  "chat.proposal.task": "Nova tarefa para {name} · em {target}",
  "chat.proposal.ownFolder": "sua própria pasta",
  "chat.proposal.chooseFolder": "uma pasta que você escolher",
  "chat.proposal.summary": "{agent} sugere {count, plural, one {# coisa} other {# coisas}}: {names}.",
  "chat.proposal.meta": "{agent} · {chat}",
  "chat.proposal.openThread": "Abrir a conversa de {name}",
  "chat.proposal.openChat": "Abrir o chat com {name}",
  "chat.history.loading": "Carregando esta conversa do seu computador…",
  "chat.advanced.effort": "Esforço de raciocínio",
  "chat.advanced.context": "Janela de contexto",
  "chat.advanced.low": "Baixo",
  "chat.advanced.medium": "Médio",
  "chat.advanced.high": "Alto",
  "chat.advanced.max": "Máximo",
  "chat.advanced.defaultValue": "{value} · padrão do {app}",
  "chat.advanced.appDefault": "Padrão do {app}",
  "chat.advanced.auto": "Definido pelo Auto",
  "chat.advanced.autoName": "Auto",
  "chat.advanced.refused": "{app} não conseguiu usar {value}; escolha outro valor.",
  "chat.advanced.tokens": "{count} tokens",
  "chat.localPath.failed": "Mivo não conseguiu encontrar ou abrir esse arquivo ou pasta.",
  "chat.views.tooLarge.body":
    "O Mivo mostra arquivos de até 2 MiB. Abra o arquivo completo no aplicativo padrão.",
};

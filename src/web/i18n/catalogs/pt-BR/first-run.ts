/*
 * Supplies the Brazilian Portuguese wording for the first steps in the app: signing in, AI apps,
 * Mac permissions, the usage notice and the opening chats. The table is plain data keyed by flat
 * dotted strings, and PT_BR_CATALOG joins it with the other Portuguese tables. The English table
 * is imported as a type only, so it checks the keys without being loaded at run time.
 */
import { CONTACT_EMAIL } from "../addresses";
import type { EN_FIRST_RUN } from "../en/first-run";
import type { Translation } from "../join";

/**
 * Two kinds of gap look alike here. `${CONTACT_EMAIL}` sits in a template literal and is filled
 * once, when the module loads; `{agent}` sits in an ordinary string and stays as literal text
 * until the message is formatted. Turning the notice into a quoted string would show the raw
 * `${CONTACT_EMAIL}`.
 */
export const PT_FIRST_RUN: Translation<typeof EN_FIRST_RUN> = {
  "firstRun.steps.label": "Passos iniciais",
  "firstRun.steps.signIn": "Entrar",
  "firstRun.steps.aiApps": "Seus apps de IA",
  "firstRun.steps.permissions": "Permissões do Mac",
  "firstRun.notice": `Registramos como você usa o Mivo e recebemos um relatório quando ele falha, para que tudo continue funcionando para você. Para se opor, escreva para ${CONTACT_EMAIL}.`,
  "firstRun.mivo.instructions": "Ajude com tarefas do dia a dia",
  "firstRun.mivo.chatTitle": "Conversa com Mivo",
  "firstRun.mivo.failed": "O Mivo não conseguiu abrir sua conversa. Tente de novo.",
  "firstRun.coworker.chatTitle": "Conversa com {agent}",
  "firstRun.permissions.title": "Configure as permissões do Mac",
  "firstRun.permissions.body": "Escolha quais permissões conceder. Todas são opcionais.",
  "firstRun.permissions.notifications":
    "Avisa quando um colega de equipe precisa de você ou termina o trabalho.",
  "firstRun.permissions.accessibility": "Permite que colegas de equipe cliquem e digitem nos seus apps.",
  "firstRun.permissions.screenRecording":
    "Permite que colegas de equipe façam capturas de tela enquanto trabalham.",
  "firstRun.permissions.microphoneLabel": "Microfone",
  "firstRun.permissions.microphone": "Transforma sua fala em texto nas mensagens.",
  "firstRun.permissions.request": "Conceder acesso",
  "firstRun.permissions.openSettings": "Ajustes do Sistema",
  "firstRun.permissions.checking": "Verificando…",
  "firstRun.permissions.unavailable": "Indisponível",
  "firstRun.permissions.actionFailed":
    "O Mivo não conseguiu concluir essa etapa de permissão. Tente novamente ou continue.",
  "firstRun.permissions.saveFailed":
    "O Mivo não conseguiu salvar sua configuração. Selecione Continuar para tentar de novo.",
  "firstRun.permissions.restart":
    "Reinicie o Mivo para que o acesso passe a valer. A configuração continua aqui.",
  "firstRun.permissions.later":
    "Podem aparecer outros pedidos de acesso a pastas protegidas, dados do Chrome ou do Edge, sites específicos ou ao Terminal.",
};

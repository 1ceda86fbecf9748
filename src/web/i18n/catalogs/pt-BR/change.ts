import type { EN_CHANGE } from "../en/change";
import type { Translation } from "../join";

export const PT_CHANGE: Translation<typeof EN_CHANGE> = {
  "change.useEngine": "Usar o {engine}",
  "change.task": "Tarefa: {task}",
  "change.context": "Da conversa {chat}",
  "change.blocked": "Impedido: {action}",
  "change.composer": "Diga para {agent} o que mudar…",
  "change.save": "Salvar mudança",
  "change.keep": "Manter como está",
  "change.saved": "Limites salvos.",
  "change.back": "Voltar para a conversa",
  "change.limit": "Limite: {limit}",
  "change.removed": "Removido",
  "change.added": "Adicionado",
  "change.changed": "Alterado",
  "change.originalMissing": "Limite original indisponível",
  "change.previous": "Antes: {limit}",
  "change.outdated":
    "Um destes limites mudou desde então, por isso não dá para salvar. Peça a mudança mais uma vez.",
  "change.failed.records": "Mivo não conseguiu salvar os limites.",
  "change.failed.compile": "Mivo não conseguiu preparar as regras dos limites.",
  "change.failed.policies": "Mivo não conseguiu atualizar as regras das conversas abertas.",
  "change.failed.context": "Mivo não conseguiu atualizar as instruções de limites da conversa.",
  "change.failed.confirmation": "Mivo não conseguiu salvar a confirmação.",
  "change.failed.restored": "{failure} Seus limites anteriores foram restaurados. Tente novamente.",
  "change.failed.restore":
    "{failure} Algumas alterações não puderam ser desfeitas. Tente novamente para concluir.",
};

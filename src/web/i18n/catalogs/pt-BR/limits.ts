/*
 * Supplies the Portuguese wording for limits on what teammates may do: why a command was blocked,
 * how strict a limit is, and how far its preparation has got. Strictness comes in two levels,
 * `enforced` (never allowed) and `askFirst` (ask before acting), and the same pair returns under
 * `mode`, `proposed` and `inWords`. The table holds no logic; the caller picks the key that fits
 * the situation, and PT_BR_CATALOG carries the texts to it.
 */
import type { EN_LIMITS } from "../en/limits";
import type { Translation } from "../join";

/**
 * Keep `mode` and `inWords` distinct: the first says Mivo itself blocks or confirms, the second
 * says teammates are only told and Mivo can't verify it. Swapping them would promise a block that
 * doesn't happen. `noFence` asks the user to install bubblewrap, while `refusedFence` covers a
 * system that stops it from working, so the remedies differ. Names such as `bwrap-userns-restrict`
 * must stay untranslated because the user has to find them on the system. With agent "Ana",
 * `limits.changed` begins "Os limites mudaram. Ana segue os novos limites".
 */
export const PT_LIMITS: Translation<typeof EN_LIMITS> = {
  "limits.changed": "Os limites mudaram. {agent} segue os novos limites a partir da sua próxima mensagem.",
  "limits.blocked.unresolvedWriteDetail":
    "O Mivo protege os próprios arquivos. O Mivo não conseguiu determinar onde o comando grava.",
  "limits.blocked.protectLimitsDetail":
    "O Mivo protege os próprios arquivos. Este comando alteraria os arquivos que guardam seus limites.",
  "limits.blocked.protectHardLimitsDetail":
    "O Mivo protege os próprios arquivos. Este comando alteraria uma cópia antiga dos arquivos que guardam seus limites.",
  "limits.blocked.elsewhereDetail":
    "Este comando fica em uma pasta própria. Comece uma conversa lá, e o Mivo pergunta a você sobre ele antes.",
  "limits.blocked.mivoCheckDetail": "A verificação do próprio Mivo impediu isso antes de executar.",
  "limits.mode.enforced": "Nunca permitido. O Mivo bloqueia.",
  "limits.mode.askFirst": "Pergunta antes. O Mivo confirma com você antes de acontecer.",
  "limits.proposed.enforced": "Nunca permitido.",
  "limits.proposed.askFirst": "Pergunta antes.",
  "limits.inWords.enforced":
    "Seus colegas de equipe são instruídos a nunca fazer isto. O Mivo não consegue verificar sozinho.",
  "limits.inWords.askFirst":
    "Seus colegas de equipe são instruídos a perguntar antes. O Mivo não consegue verificar sozinho.",
  "limits.compile.loading": "Deixando os limites desta conversa prontos…",
  "limits.compile.title": "O Mivo não conseguiu deixar os limites desta conversa prontos",
  "limits.compile.body": "Tente novamente para preparar os limites de {agent}.",
  "limits.compile.composerWaiting": "Aguardando os limites desta conversa ficarem prontos…",
  "limits.compile.composerFailed": "Tente novamente para preparar os limites desta conversa",
  "limits.noFence":
    "O Mivo não consegue manter pastas inteiras fora do alcance dos programas que os colegas de equipe iniciam neste computador e, por isso, pergunta sobre mais deles. Para receber menos perguntas, instale o “bubblewrap” e inicie o Mivo de novo.",
  "limits.refusedFence":
    "O Mivo não consegue manter pastas inteiras fora do alcance dos programas que os colegas de equipe iniciam neste computador e, por isso, pergunta sobre mais deles. O “bubblewrap” poderia fazer isso, mas o sistema o impede. Para receber menos perguntas, permita a ele “user namespaces” no sistema (no Ubuntu, com o perfil “bwrap-userns-restrict” do AppArmor) e inicie o Mivo de novo.",
  "limits.coworker.body":
    "O que {agent} nunca pode fazer, ou só depois de perguntar a você. O Mivo faz valer o que consegue verificar; o resto é dito ao colega de equipe.",
  "limits.coworker.emptyTitle": "Ainda não há limites",
  "limits.coworker.emptyBody":
    "Diga com suas palavras o que {agent} não pode fazer, como “Pergunte antes de excluir algo que não seja rascunho”.",
  "limits.preparing": "Preparando… Enquanto isso, o trabalho a que ele possa se aplicar fica em espera.",
  "limits.preparingFailed":
    "O Mivo não conseguiu preparar este limite. Enquanto ele não estiver pronto, o Mivo pergunta a você sempre que o limite puder se aplicar.",
  "limits.edit": "Editar limite",
  "limits.toAskFirst": "Perguntar antes",
  "limits.toEnforced": "Nunca permitir",
};

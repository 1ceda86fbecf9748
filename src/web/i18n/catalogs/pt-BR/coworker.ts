/*
 * Brazilian Portuguese text for removing or renaming a teammate.
 */
import type { EN_COWORKER } from "../en/coworker";
import type { Translation } from "../join";

/**
 * The =0 branch wins over "one", which would otherwise take 0 in Portuguese and print "a 0 tarefa
 * treinada". A count of 1 uses "dela", 3 uses "as 3 tarefas" and "delas".
 */
export const PT_COWORKER: Translation<typeof EN_COWORKER> = {
  "coworker.removeMivo.title": "Remover {agent} do Mivo?",
  "coworker.removeMivo.body":
    "Isto exclui {agent}, {count, plural, =0 {as tarefas treinadas} one {a # tarefa treinada e os agendamentos dela} other {as # tarefas treinadas e os agendamentos delas}} e o que foi aprendido: os arquivos no Mivo e a própria pasta de colega de equipe em cada projeto. As conversas são arquivadas e continuam em Atividade. Nada mais nas pastas dos seus projetos é alterado.",
  "coworker.removeMivo.confirm": "Remover do Mivo",
  "coworker.rename.title": "Renomear colega de equipe",
};

import type { EN_COWORKERS } from "../en/coworkers";
import type { Translation } from "../join";

export const PT_COWORKERS: Partial<Translation<typeof EN_COWORKERS>> = {
  "coworkers.add": "Adicionar colega de equipe",
  "coworkers.empty.title": "Nenhum colega de equipe ainda 👋",
  "coworkers.roster.tasks": "{count, plural, one {Sabe # tarefa} other {Sabe # tarefas}}",
  "coworkers.roster.tasksScheduled":
    "{count, plural, one {Sabe # tarefa} other {Sabe # tarefas}} · {scheduled, plural, one {# agendada} other {# agendadas}}",
  "coworkers.roster.show.scheduled": "Com agendamentos",
  "coworkers.roster.column.status": "Status",
  "coworkers.create.title": "Adicionar um colega de equipe",
  "coworkers.form.stillStarting": "Ainda iniciando a conversa · {time}",
  "coworkers.form.namePool":
    "Natália, Valentina, Rebeca, Marina, Elísio, Bernardo, Deneval, Guilherme, Alexandre, Fabiano, João Lucas, Feliciano, Célia, Isaac, Fabrícia, Ígor, Laura, Maria Luiza, Marcelo, Maria Júlia, Isabelly, Salvador, Manuela, Elisa, Esther, Théo, Enzo, Davi Lucca, Maria Alice, Aline",
  "coworkers.saveFailed.title": "Não foi possível salvar este colega de equipe",
};

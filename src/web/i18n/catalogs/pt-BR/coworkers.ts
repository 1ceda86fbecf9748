/*
 * Brazilian Portuguese text for the teammates page: the empty state, the roster with its search,
 * filters and columns, and the form that creates a teammate and starts a chat. Counts and names
 * enter through placeholders, and the form's strings follow the attempt from choosing a name,
 * through a chat that is slow to start, to a failed save.
 */
import type { EN_COWORKERS } from "../en/coworkers";
import type { Translation } from "../join";

/**
 * In roster.tasksScheduled the two plurals are chosen independently: count 1 with scheduled 2
 * gives "Sabe 1 tarefa · 2 agendadas". The feminine endings agree with "tarefa", and "Nenhuma
 * ainda" agrees with "atividade", so changing either noun means changing them too. The namePool
 * value is one string, not an array. Commas separate its entries, and several names contain a
 * space, so a space alone does not mark a new name; a name added here must not contain a comma.
 */
export const PT_COWORKERS: Translation<typeof EN_COWORKERS> = {
  "coworkers.title": "Colegas de equipe",
  "coworkers.body":
    "Seus colegas de equipe lembram o que você ensinou. Você pode levá-los para qualquer um dos seus projetos.",
  "coworkers.add": "Adicionar colega de equipe",
  "coworkers.empty.title": "Nenhum colega de equipe ainda 👋",
  "coworkers.empty.body":
    "Vamos adicionar o primeiro. Pense em um trabalho em que você queira ajuda, como a contabilidade ou a caixa de entrada.",
  "coworkers.roster.tasks": "{count, plural, one {Sabe # tarefa} other {Sabe # tarefas}}",
  "coworkers.roster.tasksScheduled":
    "{count, plural, one {Sabe # tarefa} other {Sabe # tarefas}} · {scheduled, plural, one {# agendada} other {# agendadas}}",
  "coworkers.roster.search": "Buscar colegas de equipe",
  "coworkers.roster.showLabel": "Mostrar",
  "coworkers.roster.project": "Projeto",
  "coworkers.roster.allProjects": "Todos os projetos",
  "coworkers.roster.notActive": "Nenhuma ainda",
  "coworkers.roster.oneHint":
    "Adicione um colega de equipe para um trabalho em que você queira ajuda, como a contabilidade ou a caixa de entrada.",
  "coworkers.roster.noMatches": "Nenhum colega de equipe corresponde à sua busca.",
  "coworkers.roster.moreActions": "Mais ações para {agent}",
  "coworkers.roster.show.everyone": "Todos",
  "coworkers.roster.show.working": "Trabalhando agora",
  "coworkers.roster.show.scheduled": "Com agendamentos",
  "coworkers.roster.column.teammate": "Colega de equipe",
  "coworkers.roster.column.projects": "Projetos",
  "coworkers.roster.column.status": "Status",
  "coworkers.roster.column.lastActive": "Última atividade",
  "coworkers.roster.column.actions": "Ações",
  "coworkers.create.title": "Adicionar um colega de equipe",
  "coworkers.create.body":
    "Seu colega de equipe ajuda com seus arquivos e seu trabalho. Escolha um nome, inicie uma conversa e peça uma tarefa.",
  "coworkers.form.name": "Nome",
  "coworkers.form.pickAnotherName": "Sortear outro nome",
  "coworkers.form.nameRequired": "Digite um nome.",
  "coworkers.form.nameTaken":
    "Você já tem um colega de equipe chamado {name}. Com outro nome, fica fácil distinguir os dois.",
  "coworkers.form.startChat": "Iniciar conversa",
  "coworkers.form.starting": "Iniciando a conversa…",
  "coworkers.form.stillStarting": "Ainda iniciando a conversa · {time}",
  "coworkers.form.namePool":
    "Natália, Valentina, Rebeca, Marina, Elísio, Bernardo, Deneval, Guilherme, Alexandre, Fabiano, João Lucas, Feliciano, Célia, Isaac, Fabrícia, Ígor, Laura, Maria Luiza, Marcelo, Maria Júlia, Isabelly, Salvador, Manuela, Elisa, Esther, Théo, Enzo, Davi Lucca, Maria Alice, Aline",
  "coworkers.saveFailed.title": "Não foi possível salvar este colega de equipe",
  "coworkers.saveFailed.body": "Nada foi salvo. Tente novamente.",
};

import type { EN_SKILLS } from "../en/skills";
import type { Translation } from "../join";

export const PT_SKILLS: Partial<Translation<typeof EN_SKILLS>> = {
  "skills.empty.title": "{agent} ainda não aprendeu nenhuma tarefa ✨",
  "skills.empty.body":
    "Conte a {agent} sobre algo que você faz com frequência, como um relatório semanal, e {agent} aprende a fazer isso por você.",
  "skills.teach.start": "Ensinar uma tarefa",
  "skills.list.intro":
    "Peça a {agent} com suas palavras, e {agent} escolhe a tarefa certa. Ou execute uma por aqui.",
  "skills.run.threadTitle": "{task} · {date}",
  "skills.run.prompt": "{task}",
  "skills.saved.line": "{agent} salvou uma nova tarefa: {task}",
  "skills.detail.metaEverywhere": "Em todos os projetos",
  "skills.detail.pause": "Pausar",
  "skills.detail.resume": "Retomar",
  "skills.runNow": "Executar agora",
  "skills.schedule.paused": "Pausado · {schedule}",
  "skills.schedule.add": "Agendar",
  "skills.schedule.more": "Mais opções do agendamento de {task}",
  "skills.schedule.noProject":
    "Ainda não há projetos. Para agendar esta tarefa, peça a {agent} em uma conversa pessoal, como “execute isto a cada hora”.",
  "skills.schedule.nextToday": "Próxima execução hoje às {time}",
  "skills.schedule.nextTomorrow": "Próxima execução amanhã às {time}",
  "skills.schedule.nextLater": "Próxima execução {day} às {time}",
  "skills.schedule.personal": "Pessoal · {folder}",
  "skills.schedule.none": "Sem agendamento",
  "skills.schedule.perProject":
    "Esta tarefa tem um agendamento próprio em cada projeto. Agende aqui para um projeto ou peça a {agent} numa conversa desse projeto, como “faça isto a cada hora”.",
  "skills.schedule.engineBlocked":
    "O agendamento de {agent} só vai rodar quando o {engine} estiver pronto: {reason}.",
  "skills.runs.title": "Execuções recentes",
  "skills.runs.running": "Em execução",
  "skills.runs.late": "Rodou com atraso",
  "skills.login.title": "Abrir o Mivo quando você entrar no computador?",
  "skills.login.remoteTitle": "Iniciar o Mivo quando você entrar em {computer}?",
  "skills.login.accept": "Abrir ao fazer login",
};

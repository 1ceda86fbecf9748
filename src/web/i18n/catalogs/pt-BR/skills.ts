/*
 * Brazilian Portuguese wording for the tasks a teammate has learned: teaching, running, removing
 * and scheduling them, settling duplicates, listing recent runs and opening the app at login. The
 * schedule entries cover the states around a schedule, such as paused, next run, missing folder or
 * an AI app that isn't ready. The phrases for the recurring times themselves, such as
 * skills.schedule.monthly, are in SCHEDULE_MESSAGES; they share the prefix but no key with this
 * object. Several entries wrap text made elsewhere, so their placeholders take finished phrases
 * rather than raw values.
 */
import type { EN_SKILLS } from "../en/skills";
import type { Translation } from "../join";

export const PT_SKILLS: Translation<typeof EN_SKILLS> = {
  "skills.empty.title": "{agent} ainda não aprendeu nenhuma tarefa ✨",
  "skills.empty.body":
    "Conte a {agent} sobre algo que você faz com frequência, como um relatório semanal, e {agent} aprende a fazer isso por você.",
  "skills.teach.start": "Ensinar uma tarefa",
  "skills.list.intro":
    "Peça a {agent} com suas palavras, e {agent} escolhe a tarefa certa. Ou execute uma por aqui.",
  "skills.run.now": "Executar {task} agora",
  "skills.run.threadTitle": "{task} · {date}",
  "skills.run.prompt": "{task}",
  "skills.run.chooseProject": "Em qual projeto executar a tarefa?",
  "skills.run.noProject": "Crie um projeto primeiro: as tarefas são executadas em um projeto.",
  "skills.saved.line": "{agent} salvou uma nova tarefa: {task}",
  "skills.saved.open": "Abrir",
  "skills.saved.remove": "Remover",
  "skills.detail.remove": "Remover",
  "skills.detail.metaEverywhere": "Em todos os projetos",
  "skills.detail.pause": "Pausar",
  "skills.detail.resume": "Retomar",
  "skills.detail.scheduleNote":
    "Cada vez que a tarefa roda, uma nova conversa é aberta em {project}. Você encontra os resultados em Precisa de você.",
  "skills.remove.title": "Remover {task}?",
  "skills.remove.body":
    "{agent} esquece como fazer a tarefa aqui, e o agendamento é encerrado. Você pode ensiná-la de novo.",
  "skills.remove.confirm": "Remover",
  "skills.runNow": "Executar agora",
  "skills.schedule.paused": "Pausado · {schedule}",
  "skills.schedule.add": "Agendar",
  "skills.schedule.pauseLabel": "Pausar o agendamento de {task}",
  "skills.schedule.resumeLabel": "Retomar o agendamento de {task}",
  "skills.schedule.more": "Mais opções do agendamento de {task}",
  "skills.schedule.changeTime": "Alterar horário",
  "skills.schedule.saveFailed": "Não foi possível salvar o agendamento. Tente novamente.",
  "skills.schedule.saveFailedTitle": "O agendamento não foi salvo",
  "skills.schedule.noProject":
    "Ainda não há projetos. Para agendar esta tarefa, peça a {agent} em uma conversa pessoal, como “execute isto a cada hora”.",
  "skills.schedule.nextToday": "Próxima execução hoje às {time}",
  "skills.schedule.nextTomorrow": "Próxima execução amanhã às {time}",
  "skills.schedule.nextLater": "Próxima execução {day} às {time}",
  "skills.schedule.remove": "Remover agendamento",
  "skills.schedule.inProject": "Em {project}",
  "skills.schedule.personal": "Pessoal · {folder}",
  "skills.schedule.folderMissing":
    "Não encontramos a pasta {folder}, então este agendamento é ignorado até ela voltar.",
  "skills.schedule.none": "Sem agendamento",
  "skills.schedule.perProject":
    "Esta tarefa tem um agendamento próprio em cada projeto. Agende aqui para um projeto ou peça a {agent} numa conversa desse projeto, como “faça isto a cada hora”.",
  "skills.schedule.runtimeDown":
    "O Mivo não consegue acessar seus apps de IA agora, então este agendamento só vai rodar quando o acesso voltar.",
  "skills.schedule.engineBlocked":
    "O agendamento de {agent} só vai rodar quando o {engine} estiver pronto: {reason}.",
  "skills.schedule.chooseFolder": "Escolha esta pasta novamente para retomar o agendamento: {folder}.",
  "skills.duplicate.title": "Estas tarefas parecem ser a mesma: {first} e {second}.",
  "skills.duplicate.keep": "Manter {task}",
  "skills.duplicate.keepAllProjects": "Manter a de todos os projetos",
  "skills.duplicate.keepProject": "Manter a de {project}",
  "skills.duplicate.keepBoth": "Manter as duas",
  "skills.schedule.removeConfirm.title": "Remover o agendamento de {task}?",
  "skills.schedule.removeConfirm.body":
    "A tarefa deixa de rodar sozinha aqui. Você ainda pode executá-la quando quiser ou agendar de novo.",
  "skills.draft.steps": "Etapas",
  "skills.runs.title": "Execuções recentes",
  "skills.runs.running": "Em execução",
  "skills.runs.failed": "Falhou",
  "skills.runs.late": "Rodou com atraso",
  "skills.runs.empty": "Nenhuma execução agendada ainda.",
  "skills.login.title": "Abrir o Mivo quando você entrar no computador?",
  "skills.login.body":
    "As tarefas agendadas só rodam enquanto o Mivo está aberto no seu computador. Se ele abrir assim que você entrar, elas rodam no horário. Você pode mudar isso em Configurações.",
  "skills.login.remoteTitle": "Iniciar o Mivo quando você entrar em {computer}?",
  "skills.login.remoteBody":
    "As tarefas agendadas só rodam enquanto o Mivo está aberto em {computer}. Se ele iniciar assim que você entrar, elas rodam no horário.",
  "skills.login.accept": "Abrir ao fazer login",
  "skills.login.decline": "Agora não",
  "skills.login.notOn": "O Mivo não vai abrir quando você entrar no computador",
  "skills.login.notOff": "O Mivo ainda abre quando você entra no computador",
  "skills.login.failed": "O Mivo não conseguiu mudar isso no seu computador.",
};

/*
 * Brazilian Portuguese wording for projects: limits, archiving and removal, teammates that come
 * with a folder, secrets, conversation filters, memory notes and the project list. The texts sit
 * in one constant object under dotted keys. Names in braces are values supplied when a message is
 * shown, and the plural blocks choose a wording by count. Both imports are types only, so they
 * load nothing at run time.
 */
import type { EN_PROJECT } from "../en/project";
import type { Translation } from "../join";

/**
 * Partial allows keys to be missing without a type error. In Portuguese the plural category "one"
 * takes 0 as well as 1, so zero needs its own =0 branch, which wins over the categories. In
 * project.remove.body, 0 adds " e os agendamentos", 1 adds ", a 1 conversa e os agendamentos" and
 * 3 adds ", as 3 conversas e os agendamentos". The branches carry their own leading space or comma
 * because {project} stands directly before them. project.overview.threadCount uses =1 instead of
 * "one", so 0 reads "0 conversas".
 */
export const PT_PROJECT: Partial<Translation<typeof EN_PROJECT>> = {
  "project.limits.fromCoworker": "De {agent} · {when}",
  "project.limits.addedByYou": "Adicionado por você · {when}",
  "project.limits.removeTitle": "Remover este limite?",
  "project.archive.title": "Arquivar {project}?",
  "project.remove.title": "Remover {project} do Mivo?",
  "project.remove.body":
    "O Mivo esquece {project}{count, plural, =0 { e os agendamentos} one {, a # conversa e os agendamentos} other {, as # conversas e os agendamentos}}. A pasta {folder} e todos os arquivos nela continuam no disco.",
  "project.reuse.title":
    "{count, plural, one {Este projeto já tem um colega de equipe} other {Este projeto já tem colegas de equipe}}",
  "project.reuse.body": "{names} vieram com esta pasta e já estão configurados para ela. Quer adicioná-los?",
  "project.reuse.accept": "{count, plural, one {Trazer para o projeto} other {Trazer todos para o projeto}}",
  "project.secrets.add": "Adicionar um segredo",
  "project.secrets.saved": "Salvo · os colegas de equipe o recebem como {name}",
  "project.secrets.replace": "Substituir o valor…",
  "project.secrets.copyStep": "Copie a chave",
  "project.secrets.name": "Dê um nome",
  "project.secrets.nameInvalid":
    "Use letras, números e sublinhados, começando com uma letra ou sublinhado. Nomes que o Mivo usa, como MIVO_LOG, não podem ser usados.",
  "project.secrets.paste": "Colar e salvar",
  "project.secrets.pasteBody":
    "O Mivo a leva da sua área de transferência direto para o chaveiro. Ela nunca aparece na tela.",
  "project.secrets.apiKey": "Chave de API ou token",
  "project.secrets.password": "Senha de login",
  "project.secrets.passwordSaved": "Salva para login",
  "project.secrets.passwordRemoveBody": "Remover {name} deste projeto?",
  "project.channel.newThread": "Nova conversa",
  "project.channel.all": "Todas as conversas",
  "project.channel.unread": "Não lidas",
  "project.channel.needsYou": "Precisa de você",
  "project.channel.archived": "Arquivadas",
  "project.channel.filterOption": "{filter} ({count, plural, other {#}})",
  "project.channel.lead": "{name} lidera",
  "project.channel.participants": "Liderada por {lead}. Participantes: {names}",
  "project.memory.topic": "Tópico: {topic}",
  "project.memory.newTopic": "Novo tópico…",
  "project.memory.topicName": "Nome do tópico",
  "project.memory.general": "Geral",
  "project.memory.add": "Adicionar nota",
  "project.memory.accept": "Adicionar à memória",
  "project.memory.removeTitle": "Remover esta nota?",
  "project.lead.promoted": "{lead} agora é responsável pelo projeto.",
  "project.teammates.threads":
    "{count, plural, =0 {Nenhuma conversa aqui ainda} one {# conversa aqui} other {# conversas aqui}}",
  "project.teammates.makeLead": "Tornar responsável",
  "project.overview.description": "Todos os seus projetos. Abra um para ver as conversas e os colegas.",
  "project.overview.threadCount": "{count, plural, =1 {1 conversa} other {# conversas}}",
  "project.overview.emptyBody": "Adicione um para dar aos seus colegas uma pasta para trabalhar.",
  "project.overview.column.status": "Status",
};

/*
 * Brazilian Portuguese wording for a teammate's profile, covering its header, recent learning and
 * load failures, with braces marking values filled in on display.
 */
import type { EN_PROFILE } from "../en/profile";
import type { Translation } from "../join";

/**
 * Partial makes the keys optional, so leaving one out still compiles. The two origin lines differ
 * by whether the conversation still exists: only the first needs {chat}.
 */
export const PT_PROFILE: Partial<Translation<typeof EN_PROFILE>> = {
  "profile.header.subtitle": "Em {projects}",
  "profile.header.subtitleNoProject": "Ainda sem projeto",
  "profile.tabs.learned": "Aprendizado",
  "profile.layer.everywhere": "Em todos os projetos",
  "profile.advanced.engineMenu": "App de IA e modelo de {agent}",
  "profile.readFailed.title": "O Mivo não conseguiu ler este perfil",
  "profile.learned.title": "Aprendido em trabalhos recentes",
  "profile.learned.habit": "Novo hábito",
  "profile.learned.standard": "Novo padrão",
  "profile.learned.task": "Tarefa atualizada",
  "profile.learned.fromChat": "De “{chat}” · {when}",
  "profile.learned.fromGoneChat": "De uma conversa que não existe mais · {when}",
  "profile.learned.loadFailed.title": "Mivo não conseguiu carregar o histórico de aprendizado",
};

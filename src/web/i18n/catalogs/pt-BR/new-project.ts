/*
 * Supplies the Portuguese wording for creating a project from a folder: choosing or dropping one,
 * picking a suggestion, browsing the computer's folders, and restoring an archived project. Some
 * texts lean on each other, so they must be changed together. `newProject.drop` ("ou arraste uma
 * para cá") relies on "pasta" in `newProject.choose`, and `saveFailed.body` quotes that same
 * button label.
 */
import type { EN_NEW_PROJECT } from "../en/new-project";
import type { Translation } from "../join";

/**
 * In the ICU plurals an exact `=0` wins over the word categories. Portuguese counts 0 as `one`, so
 * without it zero would read "0 arquivo". As written, 0 gives "nenhum arquivo", 1 gives "1
 * arquivo" and 12 gives "12 arquivos". `saveFailed` and `createFailed` share a title, so only
 * their bodies tell the user which remedy applies.
 */
export const PT_NEW_PROJECT: Translation<typeof EN_NEW_PROJECT> = {
  "newProject.title": "Novo projeto",
  "newProject.body":
    "Escolha no seu computador uma pasta para seus colegas de equipe trabalharem. Seus arquivos ficam onde estão.",
  "newProject.chooseAnother": "Escolher outra pasta",
  "newProject.create": "Criar projeto",
  "newProject.choose": "Escolher uma pasta",
  "newProject.drop": "ou arraste uma para cá",
  "newProject.folderMeta": "{path} · {count, plural, =0 {nenhum arquivo} one {# arquivo} other {# arquivos}}",
  "newProject.change": "Alterar",
  "newProject.suggestions.title": "Sugestões dos seus apps de IA",
  "newProject.suggestions.meta":
    "Usada com o {engine} {when} · {count, plural, =0 {nenhuma conversa} one {# conversa} other {# conversas}}",
  "newProject.suggestions.showAll": "Mostrar tudo ({count})",
  "newProject.suggestions.showFewer": "Mostrar menos",
  "newProject.suggestions.filter": "Filtrar pastas",
  "newProject.suggestions.noMatches": "Nenhuma pasta encontrada.",
  "newProject.suggestions.loading": "Procurando pastas em que seus apps de IA já trabalharam…",
  "newProject.suggestions.loadFailed":
    "Não conseguimos carregar as sugestões. Você ainda pode escolher uma pasta.",
  "newProject.browser.title": "Escolha uma pasta",
  "newProject.browser.body":
    "Estas são as pastas do computador em que o Mivo está rodando. Seus arquivos ficam onde estão.",
  "newProject.browser.places": "Locais",
  "newProject.browser.up": "Uma pasta acima",
  "newProject.browser.choose": "Escolher esta pasta",
  "newProject.browser.empty": "Não há pastas aqui.",
  "newProject.browser.noPlaces": "O Mivo no seu computador não tem pastas para mostrar.",
  "newProject.archived":
    "Esta pasta é do projeto {project}, que está arquivado. Restaure-o para continuar nele.",
  "newProject.restore": "Restaurar projeto",
  "newProject.saveFailed.title": "Não foi possível criar o projeto",
  "newProject.saveFailed.body":
    "Use Escolher uma pasta para selecionar esta pasta e crie o projeto novamente.",
  "newProject.createFailed.title": "Não foi possível criar o projeto",
  "newProject.createFailed.body": "Tente novamente. Se continuar acontecendo, relate o problema.",
};

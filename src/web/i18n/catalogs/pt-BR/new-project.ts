import type { EN_NEW_PROJECT } from "../en/new-project";
import type { Translation } from "../join";

export const PT_NEW_PROJECT: Partial<Translation<typeof EN_NEW_PROJECT>> = {
  "newProject.folderMeta": "{path} · {count, plural, =0 {nenhum arquivo} one {# arquivo} other {# arquivos}}",
  "newProject.suggestions.meta":
    "Usada com o {engine} {when} · {count, plural, =0 {nenhuma conversa} one {# conversa} other {# conversas}}",
  "newProject.suggestions.showAll": "Mostrar tudo ({count})",
};

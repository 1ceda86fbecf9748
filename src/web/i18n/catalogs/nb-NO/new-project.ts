import type { EN_NEW_PROJECT } from "../en/new-project";
import type { Translation } from "../join";

export const NB_NEW_PROJECT: Partial<Translation<typeof EN_NEW_PROJECT>> = {
  "newProject.folderMeta": "{path} · {count, plural, one {# fil} other {# filer}}",
  "newProject.suggestions.meta":
    "Brukt med {engine} {when} · {count, plural, one {# samtale} other {# samtaler}}",
  "newProject.suggestions.showAll": "Vis alle ({count})",
  "newProject.browser.up": "Én mappe opp",
};

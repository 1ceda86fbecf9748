/**
 * Words the making of a project from a folder: picking or dropping one, taking a suggestion, or
 * browsing the computer where Mivo runs. {count} is passed in two ways. In folderMeta and
 * suggestions.meta it drives a plural, so it must be a number: 1 gives “1 file” and 3 gives “3
 * files”, with # standing for the number. In suggestions.showAll it is a plain placeholder, so it
 * arrives as text already written for the person's region. saveFailed and createFailed share a
 * title but not a way out: the first has the folder chosen again, the second simply retries.
 */
export const EN_NEW_PROJECT = {
  "newProject.title": "New project",
  "newProject.body":
    "Pick a folder on your computer for your teammates to work in. Your files stay where they are.",
  "newProject.chooseAnother": "Choose another folder",
  "newProject.create": "Create project",
  "newProject.choose": "Choose a folder",
  "newProject.drop": "or drag one here",
  // {path} reads like Documents › Legal › Contracts.
  "newProject.folderMeta": "{path} · {count, plural, one {# file} other {# files}}",
  "newProject.change": "Change",
  "newProject.suggestions.title": "Suggested from your AI apps",
  // {when} is a relative time.
  "newProject.suggestions.meta": "Used with {engine} {when} · {count, plural, one {# chat} other {# chats}}",
  "newProject.suggestions.showAll": "Show all ({count})",
  "newProject.suggestions.showFewer": "Show fewer",
  "newProject.suggestions.filter": "Filter folders",
  "newProject.suggestions.noMatches": "No folders match.",
  "newProject.suggestions.loading": "Looking for folders your AI apps have worked in…",
  "newProject.suggestions.loadFailed":
    "We couldn’t load suggestions. You can still choose a folder yourself.",
  "newProject.browser.title": "Choose a folder",
  "newProject.browser.body":
    "These are the folders on the computer where Mivo runs. Your files stay where they are.",
  "newProject.browser.places": "Places",
  "newProject.browser.up": "Up one folder",
  "newProject.browser.choose": "Choose this folder",
  "newProject.browser.empty": "There are no folders in here.",
  "newProject.browser.noPlaces": "Mivo on your computer has no folders to show.",
  "newProject.archived":
    "This folder belongs to the project {project}, which is archived. Restore it to go on there.",
  "newProject.restore": "Restore project",
  "newProject.saveFailed.title": "Couldn’t create the project",
  "newProject.saveFailed.body": "Choose this folder using Choose a folder, then create the project again.",
  "newProject.createFailed.title": "Couldn’t create the project",
  "newProject.createFailed.body": "Try again. If the problem continues, report it.",
} as const;

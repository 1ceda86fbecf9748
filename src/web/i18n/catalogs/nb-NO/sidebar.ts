import type { EN_SIDEBAR } from "../en/sidebar";
import type { Translation } from "../join";

export const NB_SIDEBAR: Partial<Translation<typeof EN_SIDEBAR>> = {
  "sidebar.collapse": "Fold inn sidepanelet",
  "sidebar.expand": "Utvid sidepanelet",
  "sidebar.needsYou": "Trenger deg",
  "sidebar.chatBadge": "{count, plural, one {# ting trenger deg} other {# ting trenger deg}}",
  "sidebar.coworkers": "Alle teamkolleger",
  "sidebar.showExplorer": "Vis i Filutforsker",
  "sidebar.showFinder": "Vis i Finder",
  "sidebar.showFileManager": "Vis i filbehandler",
  "sidebar.draft": "Utkast",
  "sidebar.report": "Tilbakemelding og problemer",
  "sidebar.helperCount": "{count, plural, one {# hjelper jobber} other {# hjelpere jobber}}",
  "sidebar.pinnedGroup": "Festet",
  "sidebar.personal": "Direktesamtaler",
  "sidebar.openProfile": "Åpne profilen til {agent}",
  "sidebar.unreadThreads": "{count, plural, one {# ulest tråd} other {# uleste tråder}}",
  "sidebar.rail.project":
    "{project}{count, plural, =0 {} one {: # ting trenger deg} other {: # ting trenger deg}}",
  "sidebar.direct.empty.body": "Bruk Alle teamkolleger for å starte en.",
  "sidebar.projects.empty.title": "Ingen prosjekter ennå.",
  "sidebar.projects.empty.body": "Opprett ett for å komme i gang.",
  "sidebar.helper.learning": "{agent} lærer",
  "sidebar.helper.untitled": "Hjelper",
};

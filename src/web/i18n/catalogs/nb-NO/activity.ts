import type { EN_ACTIVITY } from "../en/activity";
import type { Translation } from "../join";

export const NB_ACTIVITY: Translation<typeof EN_ACTIVITY> = {
  "activity.title": "Aktivitet",
  "activity.body":
    "Alle samtaler med teamkollegene dine, og alle oppgaver de har kjørt etter tidsplan, på tvers av prosjektene dine.",
  "activity.personal": "Personlige samtaler",
  "activity.error": "Kunne ikke laste inn aktiviteten din.",
  "activity.loadMore": "Vis flere",
  "activity.search.placeholder": "Søk i samtaler og meldinger",
  "activity.search.empty": "Søket ga ingen treff.",
  "activity.search.failed": "Søket ble ikke fullført",
  "activity.search.count.one": "{count} treff",
  "activity.search.count.other": "{count} treff",
  "activity.filter.project": "Prosjekt",
  "activity.filter.agent": "Teamkollega",
  "activity.filter.state": "Status",
  "activity.filter.allProjects": "Alle prosjekter",
  "activity.filter.allAgents": "Alle teamkolleger",
  "activity.filter.allStates": "Alle statuser",
  "activity.filter.clear": "Fjern filtre",
  "activity.filter.panel": "Filtre",
  "activity.table.label": "Samtaler",
  "activity.column.chat": "Samtale",
  "activity.column.agent": "Teamkollega",
  "activity.column.state": "Status",
  "activity.column.lastActivity": "Siste aktivitet",
  "activity.scope.label": "Samtaler som vises",
  "activity.scope.chats": "Samtaler",
  "activity.scope.archived": "Arkiverte",
  "activity.chats.empty": "Ingen samtaler ennå.",
  "activity.archived.empty": "Ingen arkiverte samtaler.",
};

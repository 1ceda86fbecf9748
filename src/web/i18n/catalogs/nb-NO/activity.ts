import type { EN_ACTIVITY } from "../en/activity";
import type { Translation } from "../join";

export const NB_ACTIVITY: Partial<Translation<typeof EN_ACTIVITY>> = {
  "activity.loadMore": "Vis flere",
  "activity.search.count.one": "{count} treff",
  "activity.search.count.other": "{count} treff",
  "activity.filter.project": "Prosjekt",
  "activity.filter.allAgents": "Alle teamkolleger",
  "activity.filter.allStates": "Alle statuser",
  "activity.column.chat": "Samtale",
  "activity.column.agent": "Teamkollega",
  "activity.column.lastActivity": "Siste aktivitet",
};

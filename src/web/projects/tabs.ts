/** In the order in which they stand. */
export const PROJECT_TABS = ["teammates", "memory", "limits", "secrets"] as const;
export type ProjectTab = (typeof PROJECT_TABS)[number];

export const projectTabLabelKey = (tab: ProjectTab) => `project.channel.${tab}` as const;

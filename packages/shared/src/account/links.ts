/** What a link back to the application may name. */
export const RETURN_TARGETS = ["account", "signin", "connector"] as const;

/** The pages that a link may open. */
export const OPEN_PAGES = ["settings"] as const;
export type OpenPage = (typeof OPEN_PAGES)[number];

export const OPEN_PAGE_ROUTES: Readonly<Record<OpenPage, string>> = { settings: "#/settings" };

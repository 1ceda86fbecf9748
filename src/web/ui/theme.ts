import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";

export const THEME_KEY = "mivo.theme";

export const THEME_PREFERENCES = ["system", "light", "dark"] as const;
export type ThemePreference = (typeof THEME_PREFERENCES)[number];
type ResolvedTheme = "dark" | "light";

interface ThemeState {
  readonly preference: ThemePreference;
  readonly resolved: ResolvedTheme;
}

const themeStore = createExternalStore<ThemeState>({ preference: "system", resolved: "dark" });
let systemScheme: MediaQueryList | undefined;
let stopFollowing = () => {};

export function resolveTheme(preference: ThemePreference, systemPrefersDark: boolean): ResolvedTheme {
  if (preference !== "system") return preference;
  return systemPrefersDark ? "dark" : "light";
}

function apply(document: Document, preference: ThemePreference, resolved: ResolvedTheme) {
  document.documentElement.dataset.theme = resolved;
  document.documentElement.style.colorScheme = resolved;
  for (const meta of document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"][data-theme]')) {
    const own = meta.dataset.theme;
    if (preference === "system") meta.media = `(prefers-color-scheme: ${own})`;
    else meta.media = own === resolved ? "all" : "not all";
  }
  themeStore.set({ preference, resolved });
}

export function setTheme(preference: ThemePreference, storage: Storage, document: Document) {
  storage.setItem(THEME_KEY, preference);
  apply(document, preference, resolveTheme(preference, systemScheme?.matches ?? false));
}

/** Draws the page in the stored theme and follows the system's while the person leaves the choice to it. */
export function initTheme(document: Document, storage: Storage) {
  stopFollowing();
  const query = document.defaultView?.matchMedia("(prefers-color-scheme: dark)");
  const follow = (change: MediaQueryListEvent) => {
    const { preference } = themeStore.getSnapshot();
    if (preference !== "system" || typeof change.matches !== "boolean") return;
    apply(document, preference, resolveTheme(preference, change.matches));
  };
  systemScheme = query;
  query?.addEventListener("change", follow);
  stopFollowing = () => query?.removeEventListener("change", follow);

  const stored = storage.getItem(THEME_KEY);
  setTheme(THEME_PREFERENCES.find((preference) => preference === stored) ?? "system", storage, document);
}

export function useTheme(): ThemeState {
  return useStore(themeStore);
}

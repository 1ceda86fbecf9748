import { MivoUpdatedError } from "@mivo/shared/runtime/protocol/errors";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";

// Parts of the page are loaded when they are needed. Once a newer build has replaced the files that the page came
// from, they are gone, and the page has to be loaded anew.

const MODULE_LOAD_FAILURE_TEXTS = [
  "Failed to fetch dynamically imported module",
  "error loading dynamically imported module",
  "Importing a module script failed",
];

const RELOADED_FROM = "mivo.appUpdated.reloadedFrom";

/** "loopGuard": the page was reloaded for this already and still has the old build. */
export type AppUpdateState = "countdown" | "loopGuard" | null;

const updateStore = createExternalStore<AppUpdateState>(null);

export const appUpdateState = updateStore.getSnapshot;

export function useAppUpdateState(): AppUpdateState {
  return useStore(updateStore);
}

export const showLoopGuard = (): void => updateStore.set("loopGuard");

/** Loads a part of the page. Throws `MivoUpdatedError` when it is missing because the application was updated. */
export async function guardLazyImport<T>(load: () => Promise<T>): Promise<T> {
  try {
    return await load();
  } catch (failure) {
    if (!isModuleLoadFailure(failure)) throw failure;
    const served = await servedBuild();
    if (served === null || served === runningBuild()) throw failure;
    if (appUpdateState() === null)
      updateStore.set(storedBuild() === runningBuild() ? "loopGuard" : "countdown");
    throw new MivoUpdatedError(failure);
  }
}

/** Remembers, over the reload, which build the page is reloaded from; false where that is not possible. */
export function markReloadedFrom(): boolean {
  try {
    sessionStorage.setItem(RELOADED_FROM, runningBuild());
    return true;
  } catch {
    return false;
  }
}

function storedBuild(): string | null {
  try {
    return sessionStorage.getItem(RELOADED_FROM);
  } catch {
    return null;
  }
}

const DEEPEST_CAUSE = 3;

function isModuleLoadFailure(failure: unknown): boolean {
  let error = failure;
  for (let depth = 0; depth <= DEEPEST_CAUSE && error instanceof Error; depth += 1) {
    const { message } = error;
    if (MODULE_LOAD_FAILURE_TEXTS.some((text) => message.includes(text))) return true;
    error = error.cause;
  }
  return false;
}

const moduleScriptOf = (page: Document) => page.querySelector<HTMLScriptElement>('script[type="module"]');

const runningBuild = (): string => moduleScriptOf(document)?.src ?? "";

/** The build that the server would give the page now. */
async function servedBuild(): Promise<string | null> {
  try {
    const answer = await fetch("/", { cache: "no-store" });
    const page = new DOMParser().parseFromString(await answer.text(), "text/html");
    const source = moduleScriptOf(page)?.getAttribute("src");
    return source ? new URL(source, document.baseURI).href : null;
  } catch {
    return null;
  }
}

import type { Harness } from "./harness";

// The Runtime states its app API level in `list_harnesses`; each behaviour below is on at or above its level.

/** The Runtime counts as current; a known level below this marks it as outdated. */
export const CURRENT_APP_API = 128;
/** The Runtime serves views of the files that coworkers write. */
export const VIEWS_APP_API = 128;
/** A session tells the models that it can change to. */
export const SESSION_MODELS_APP_API = 128;
/** A first message held back by an AI app's usage limit may be handed to another AI app. */
export const HANDOFF_APP_API = 133;
/** The working line of a chat also shows, and stops, helpers that run alone. */
export const WORKING_TEAM_APP_API = 134;
/** The first page of the connector list carries the built-in connectors. */
export const BUILT_IN_CONNECTORS_APP_API = 136;
/** All session statuses are read at once, and several histories stay subscribed. */
export const STATUS_LIST_APP_API = 137;

const rememberedHarnesses = new WeakSet<Harness>();

/** Marks AI apps as read from the stored copy of the last list, not from a live answer. */
export function rememberHarnesses(harnesses: readonly Harness[]): void {
  for (const harness of harnesses) rememberedHarnesses.add(harness);
}

/** The version of Claude; null where the app has no command, undefined where no live answer tells it. */
export function claudeHarnessVersion(harnesses: readonly Harness[]): string | null | undefined {
  const claude = harnesses.find(({ id }) => id === "claude");
  if (claude === undefined || claude.stale || rememberedHarnesses.has(claude)) return undefined;
  return claude.command_path === undefined ? null : claude.version;
}

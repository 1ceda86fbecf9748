import type { HardLimit, PermissionKind } from "@mivo/shared/records/hard-limit";
import { COWORKERS_HASH, coworkerRoute, projectLimitsHash } from "../router/hashes";
import { limitAppliesTo } from "./records";

interface LimitsSummary {
  readonly count: number;
  readonly href: string;
}

/** Whose limits hold in a chat. */
export interface LimitScope {
  readonly projectId: string | null;
  readonly coworkerId: string;
}

interface LimitRow {
  readonly value: HardLimit;
}

/** The limit with this text; the project's comes before the coworker's. */
export function findLimit(
  text: string,
  scope: LimitScope | null,
  limits: readonly LimitRow[],
): HardLimit | undefined {
  if (!scope) return undefined;
  const same = limits.map(({ value }) => value).filter((value) => value.text === text);
  return (
    same.find(({ project_id }) => project_id !== null && project_id === scope.projectId) ??
    same.find(({ coworker_id }) => coworker_id === scope.coworkerId)
  );
}

/** What the limit with this text keeps coworkers from; null where there is none. */
export function limitPolicyKind(
  text: string,
  scope: LimitScope | null,
  limits: readonly LimitRow[],
  fallback: PermissionKind | null = null,
): PermissionKind | null {
  const limit = findLimit(text, scope, limits);
  return limit ? (limit.policy?.kind ?? fallback) : null;
}

/** Where the limit with this text can be seen and changed. */
export function limitHref(text: string, scope: LimitScope | null, limits: readonly LimitRow[]): string {
  if (!scope) return COWORKERS_HASH;
  const projectId = findLimit(text, scope, limits)?.project_id;
  return projectId ? projectLimitsHash(projectId) : coworkerRoute(scope.coworkerId);
}

/** How many limits hold in a project or, outside any, for a coworker, and where they can be seen. */
export const limitsSummary = (
  projectId: string | null,
  coworkerId: string,
  limits: readonly LimitRow[],
): LimitsSummary => ({
  count: limits.filter(({ value }) => limitAppliesTo(value, coworkerId, projectId)).length,
  href: projectId === null ? coworkerRoute(coworkerId) : projectLimitsHash(projectId),
});

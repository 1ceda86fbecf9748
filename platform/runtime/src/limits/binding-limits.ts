import { inTellingOrder } from "@mivo/shared/records/limits-told";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { LIMITS_NOT_COMPILED } from "@mivo/shared/runtime/protocol/tools/limits";
import { waitUntil } from "@mivo/shared/values/wait-until";
import type { RuntimeContext } from "../context";
import { AI_APPS } from "../harness/apps";
import { areFenced, type FencedFolder } from "../permissions/fenced-folders";
import type { BindingLimit } from "../permissions/judge";
import { readPathPattern } from "../permissions/path-patterns";
import { type KnownRecord, requireReadable } from "../records/records";

/** Whose work it is, and in which project; null outside projects. */
export interface WorkPlace {
  readonly coworker_id: string;
  readonly project_id: string | null;
}

export type StoredLimit = KnownRecord<"hard_limits">;

export const LIMITS = "hard_limits";
/** How long a call may wait for a limit that was just written; from then on the person is asked. */
const COMPILE_WAIT_MS = 120_000;

export type BindingLimits = ReturnType<typeof createBindingLimits>;

/** The limits of a coworker, read anew for each call, so that a change holds from the next one on. */
export function createBindingLimits({ records, notices }: Pick<RuntimeContext, "records" | "notices">) {
  /** Refuses where a limit cannot be read: work without it would be work without limits. */
  function of({ coworker_id, project_id }: WorkPlace): readonly StoredLimit[] {
    const ofProject = project_id === null ? [] : records.all(LIMITS, { project_id });
    return inTellingOrder([...records.all(LIMITS, { coworker_id }), ...ofProject].map(requireReadable));
  }

  const bound = ({ id, value: { text, mode = "enforced", policy } }: StoredLimit): BindingLimit => ({
    id,
    text,
    mode,
    policy,
  });
  const bindingIn = (place: WorkPlace): readonly BindingLimit[] => of(place).map(bound);

  /** Why the limits cannot hold for any AI app, in words that callers know; null where they can. */
  function obstacleIn(place: WorkPlace): string | null {
    try {
      const isReady = of(place).every(({ value }) => value.policy !== null);
      return isReady ? null : LIMITS_NOT_COMPILED;
    } catch {
      return "The chat's limits cannot be read";
    }
  }

  /** Whether an AI app that reads without asking could read what a limit keeps from it. */
  const canReadUnasked = (
    place: WorkPlace,
    app: EngineId,
    cwd: string,
    fenced: readonly FencedFolder[],
  ): boolean =>
    !AI_APPS[app].gate &&
    bindingIn(place).some(({ policy }) => {
      const patterns = (policy?.read_paths ?? []).map((pattern) => readPathPattern(pattern, cwd));
      return patterns.length > 0 && !areFenced(fenced, patterns, "read");
    });

  const isUnderway = ({ value }: StoredLimit) => value.policy === null && value.compile?.state !== "failed";

  const onLimitChange = (listener: () => void) =>
    notices.subscribe((notice) => {
      if (notice.type === "record" && notice.collection === LIMITS) listener();
    });

  return {
    of,
    /** Those of all coworkers and projects, as far as they can be read: whom another one binds, waits for it, and nobody else. */
    all: (): readonly BindingLimit[] => records.known(LIMITS).map(bound),
    bindingIn,
    obstacleIn,
    canReadUnasked,
    /** Whether the person has set any, for whomever. */
    exist: () => records.list(LIMITS, { limit: 1 }).length > 0,
    /** Whether a limit speaks of the web, so that searches which nobody here is asked about are out of the question. */
    keepOffWeb: (place: WorkPlace) =>
      of(place).some(
        ({ value: { policy } }) =>
          policy && (policy.hosts.length > 0 || policy.tools.includes("openWebsite")),
      ),
    /** What the judge knows of them, once they are ready or will not be soon. */
    async forJudge(place: WorkPlace, signal: AbortSignal | null): Promise<readonly BindingLimit[]> {
      const decide = () => (of(place).some(isUnderway) ? undefined : true);
      await waitUntil({ decide, sources: [onLimitChange], otherwise: false, signal, ms: COMPILE_WAIT_MS });
      return bindingIn(place);
    },
  };
}

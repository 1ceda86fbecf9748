import { reportHandledError } from "@mivo/shared/report/handled";
import { appScopeArgument } from "@mivo/shared/runtime/calling/app-scope";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { CURRENT_APP_API, rememberHarnesses } from "@mivo/shared/runtime/protocol/app-api";
import { type Harness, HarnessSchema } from "@mivo/shared/runtime/protocol/harness";
import type { ToolArgumentsOf } from "@mivo/shared/runtime/protocol/tools/define";
import { harnessTools } from "@mivo/shared/runtime/protocol/tools/harnesses";
import { z } from "zod";
import { getAppApi, isCurrentAppApi } from "../../stores/connection";
import { setFenceLack, setHarnesses, setHarnessRetryAt } from "../../stores/harnesses";
import { askApp } from "./ask-app";
import { settleEngineRemovals } from "./removals";

type ListArguments = ToolArgumentsOf<typeof harnessTools.list_harnesses>;

export interface HarnessList {
  readonly harnesses: readonly Harness[];
  /** The Runtime's app API level; 0 where it states none. */
  readonly appApi: number;
}

/** Whether the Runtime looks anew for AI apps; "check-again" also asks them anew what they can do. */
export type HarnessRefresh = boolean | "check-again";

/**
 * Asks for the AI apps, or for one of them. Some arguments need a Runtime of a certain level, and the first answer
 * tells the level: where it is not known yet, a second call asks for the rest.
 */
export async function listHarnesses(
  tools: RuntimeCaller,
  refresh: HarnessRefresh,
  harness?: string,
  signal?: AbortSignal,
): Promise<RuntimeCallResult<HarnessList>> {
  const scope = appScopeArgument(harnessTools.list_harnesses, {}).app_scope ?? null;
  const level = getAppApi();
  const isCurrent = isCurrentAppApi(level);
  const isDeferred = refresh !== false && level === null && scope !== null;
  const currentArguments = (withCapabilities: boolean): ListArguments => ({
    copilot_policy: true,
    ...(scope !== null && { app_membership: true }),
    ...(withCapabilities && refresh === "check-again" && { refresh_capabilities: true }),
  });
  const ask = async (args: ListArguments) => {
    const settle = settleEngineRemovals(scope);
    const named = { ...(harness !== undefined && { harness }), ...args };
    const options = signal ? { signal } : {};
    const call = () => tools.call(harnessTools.list_harnesses, named, options);
    const answer = await (harness === undefined ? call() : askApp(call));
    if (!answer.ok) return answer;
    const { harnesses, app_api = 0, lacks_fence = null } = answer.data;
    setFenceLack(lacks_fence);
    settle(harnesses);
    return { ok: true, data: { harnesses, appApi: app_api } } as const;
  };

  const first = await ask({
    ...(refresh !== false && !isDeferred && { refresh: true }),
    ...(isCurrent && currentArguments(true)),
  });
  if (!first.ok) return first;
  const isIncomplete =
    !isCurrent &&
    first.data.appApi >= CURRENT_APP_API &&
    (scope !== null || first.data.harnesses.some(isBlockedCopilot));
  if (!isIncomplete && !isDeferred) return first;
  const second = await ask({
    ...(isDeferred && { refresh: true }),
    ...(isIncomplete && currentArguments(scope !== null)),
  });
  return second.ok || isDeferred ? second : first;
}

/** Without its argument, the Runtime does not tell that a policy is to blame. */
const isBlockedCopilot = ({ adapter, health }: Harness) => adapter === "copilot" && health === "unsupported";

// The last list is shown until a new one arrives.

const CACHE_KEY = "mivo.harnesses";
const CachedHarnessesSchema = z.array(HarnessSchema).min(1);
/** How long a start that must know the AI apps waits for them. */
const HARNESS_WAIT_MS = 15_000;

/** Shows the AI apps as they were last time; without a stored list, whoever needs one waits for the Runtime. */
export function showCachedHarnesses(): void {
  const harnesses = readCache();
  if (harnesses) {
    rememberHarnesses(harnesses);
    setHarnesses(harnesses);
  } else setHarnessRetryAt(Date.now() + HARNESS_WAIT_MS);
}

function readCache(): readonly Harness[] | null {
  try {
    const stored = localStorage.getItem(CACHE_KEY);
    return stored === null ? null : (CachedHarnessesSchema.safeParse(JSON.parse(stored)).data ?? null);
  } catch (error) {
    reportHandledError(error, { site: "runtime.harness-cache.read" });
    return null;
  }
}

/** Whether an app belongs to the account is the account's matter, and another one may be next. */
export function cacheHarnesses(harnesses: readonly Harness[]): void {
  try {
    localStorage.setItem(CACHE_KEY, JSON.stringify(harnesses.map(({ added: _, ...harness }) => harness)));
  } catch (error) {
    reportHandledError(error, { site: "runtime.harness-cache.write" });
  }
}

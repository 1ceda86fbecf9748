/*
 * Fetches the list of AI apps, stores it and has their models published, while keeping late
 * answers from overwriting newer ones. A request goes either for the whole list or, through a
 * runner, for apps one by one. A shared refresh number, the caller and the load's generation
 * decide whether an answer still counts. The list read at start comes in separately with a ticket
 * from the opening of the connection, and is merged with whatever was asked for alone in between.
 */
import { ENGINE_IDS } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { createBackoff } from "@mivo/shared/values/backoff";
import type { Schedule } from "@mivo/shared/values/schedule";
import { isSettingsRoute } from "../../router/hashes";
import { currentRoute } from "../../router/router";
import { getAppApi, setAppApi } from "../../stores/connection";
import { getHarnesses, setHarnessError, setHarnesses } from "../../stores/harnesses";
import { onAccountIdentityChange } from "../../stores/identity-change";
import type { ModelPublisher } from "../models/publisher";
import { folderLimitsApply } from "./folder-limits";
import { cacheHarnesses, type HarnessList, listHarnesses } from "./harness-list";
import { createHarnessRefreshRunner, resetHarnessRefreshState, withHarness } from "./harness-requests";

const FIRST_RETRY_MS = 2000;
const LONGEST_RETRY_MS = 60_000;

/** One AI app, alone or with what it can do. */
type RefreshTarget = string | { readonly check: string; readonly forceCapabilities?: boolean };

export type RefreshHarnesses = (
  refresh?: boolean,
  perEngine?: boolean,
  target?: RefreshTarget,
) => Promise<void>;

/**
 * A newly created refresher takes this place, after which the older one publishes nothing. While
 * it is null, refreshing resolves without asking.
 */
let current: HarnessRefresher | null = null;

/**
 * Brings the list of AI apps up to date. `refresh` has the Runtime look anew; `perEngine` asks for each app alone,
 * as the settings do, where the person watches them.
 */
export const refreshHarnesses: RefreshHarnesses = async (refresh, perEngine, target) =>
  current?.refresh(refresh, perEngine, target);

interface HarnessRefresherOptions {
  readonly schedule: Schedule;
  /** The caller that the page uses now, and the number of the load that it came with. */
  activeTools(): RuntimeCaller | null;
  generation(): number;
  /** Hears of each answered app API level. */
  compatible(level: number): void;
  readonly models: ModelPublisher;
}

export interface HarnessRefresher {
  readonly refresh: RefreshHarnesses;
  /** A connection was opened. The ticket goes with the list that is being read for it. */
  opened(): number;
  publishStartup(
    tools: RuntimeCaller,
    generation: number,
    ticket: number,
    result: RuntimeCallResult<HarnessList>,
  ): Promise<void>;
  cancel(): void;
  stop(): void;
}

/** Keeps the page's list of AI apps, for as long as one session controller lives. */
export function createHarnessRefresher(options: HarnessRefresherOptions): HarnessRefresher {
  const { activeTools, compatible, models } = options;
  const runner = createHarnessRefreshRunner();
  let refreshNumber = 0;
  let hasAskedPerEngine = false;
  // The running refresh of all apps, which later callers with the same tools join.
  let full: { readonly tools: RuntimeCaller; readonly done: Promise<void> } | null = null;
  // Compared by object identity at start to tell which entries have been replaced since.
  let listWhenOpened: readonly Harness[] = [];
  const backoff = createBackoff(FIRST_RETRY_MS, LONGEST_RETRY_MS);
  let cancelRetry = () => {};

  const isLive = (tools: RuntimeCaller, generation: number) =>
    current === refresher && activeTools() === tools && options.generation() === generation;

  /** Whether nothing has replaced the refresh that begins now. */
  function currency(tools: RuntimeCaller): () => boolean {
    const generation = options.generation();
    // Taken after any cancel, because cancelling raises the number and would outdate the request
    // that is about to begin.
    const number = refreshNumber;
    return () => isLive(tools, generation) && number === refreshNumber;
  }

  // Requests already sent are not stopped by the number; their answers merely no longer count.
  function cancel() {
    refreshNumber += 1;
    cancelRetry();
    hasAskedPerEngine = false;
    full = null;
    runner.cancel();
  }

  function publish({ harnesses, appApi }: HarnessList) {
    backoff.reset();
    setAppApi(appApi);
    compatible(appApi);
    setHarnesses(harnesses);
    cacheHarnesses(harnesses);
  }

  async function publishAll(
    tools: RuntimeCaller,
    refresh: boolean,
    answer: RuntimeCallResult<HarnessList>,
    isCurrent: () => boolean,
  ) {
    // Errors of a replaced request are dropped too, so they cannot cover a newer result.
    if (!isCurrent()) return;
    if (!answer.ok) {
      setHarnessError(answer.error);
      // Until a first list has come, the page doesn't know what this Runtime can do.
      if (getAppApi() === null)
        cancelRetry = options.schedule(() => void refresher.refresh(), backoff.next());
      return;
    }
    publish(answer.data);
    // A refresh has already had the Runtime look anew, so Claude is rechecked only after a plain
    // list.
    await Promise.all([
      models.publish(tools, answer.data.harnesses, isCurrent),
      refresh ? undefined : recheckStaleClaude(tools, isCurrent, answer.data.harnesses),
    ]);
  }

  async function refreshList(tools: RuntimeCaller, refresh: boolean) {
    cancel();
    const isCurrent = currency(tools);
    await publishAll(tools, refresh, await listHarnesses(tools, refresh), isCurrent);
  }

  async function refreshPerEngine(tools: RuntimeCaller, refresh: boolean, target: RefreshTarget | undefined) {
    // A refreshing request leaves the number alone, so it neither outdates other single requests
    // nor the ticket of the start list.
    if (!refresh) cancel();
    // Must follow the cancel, which clears it.
    hasAskedPerEngine = true;
    models.cancel();
    const isCurrent = currency(tools);
    const { ids, isCheck, forceCapabilities } = readTarget(target);
    return runner.run(tools, isCurrent, compatible, ids, {
      refresh,
      join: isCheck || (refresh && target === undefined),
      forceCapabilities,
      onIdle() {
        cacheHarnesses(getHarnesses());
        void models.publish(tools, getHarnesses(), isCurrent);
      },
    });
  }

  const refresher: HarnessRefresher = {
    async refresh(refresh = false, perEngine = false, target) {
      const tools = activeTools();
      if (!tools || current !== refresher) return;
      const isFull = refresh && target === undefined;
      // How the apps are asked does not matter here: a request for each app alone also joins a
      // running request for the whole list.
      if (isFull && full?.tools === tools) return full.done;
      const isWatched = !refresh && isSettingsRoute(currentRoute());
      const isPerEngine = perEngine || target !== undefined || isWatched;
      const done = isPerEngine ? refreshPerEngine(tools, refresh, target) : refreshList(tools, refresh);
      if (!isFull) return done;
      const own = { tools, done };
      // Set after the work has begun, since refreshList cancels synchronously and would clear it
      // again.
      full = own;
      try {
        await done;
      } finally {
        // A cancel or a later refresh may have put something else here, which must stay.
        if (full === own) full = null;
      }
    },

    opened() {
      // Outdates the tickets and answers of earlier connections.
      refreshNumber += 1;
      const ticket = refreshNumber;
      listWhenOpened = getHarnesses();
      if (isSettingsRoute(currentRoute())) void refresher.refresh(true, true);
      return ticket;
    },

    async publishStartup(tools, generation, ticket, result) {
      // A whole-list refresh since the opening has raised the number, so the older start list is
      // dropped.
      if (!isLive(tools, generation) || ticket !== refreshNumber) return;
      const isCurrent = currency(tools);
      if (!hasAskedPerEngine) return publishAll(tools, false, result, isCurrent);
      if (!result.ok) return;
      // What was asked for alone meanwhile is newer than the whole list.
      const changed = getHarnesses().filter((harness) => !listWhenOpened.includes(harness));
      // Each changed entry is laid over the start list in turn; entries untouched since the
      // opening take the start list's values.
      const harnesses = changed.reduce<readonly Harness[]>(withHarness, result.data.harnesses);
      publish({ harnesses, appApi: result.data.appApi });
      // While single requests are pending, the models are left to their onIdle.
      if (!runner.isPending()) await models.publish(tools, harnesses, isCurrent);
    },

    cancel,

    stop() {
      cancel();
      stopWatching();
      // A newer refresher may already have taken over and must not be removed.
      if (current === refresher) current = null;
    },
  };

  resetHarnessRefreshState();
  current = refresher;
  // Whether an app was added depends on the account, so another identity needs a new list.
  const stopWatching = onAccountIdentityChange(() => {
    refresher.refresh().catch((error) => reportHandledError(error, { site: "runtime.harness.selection" }));
  });
  return refresher;
}

/**
 * A plain id asks for one app; { check: "claude" } gives the same ids but may join a request that
 * is already running.
 */
function readTarget(target: RefreshTarget | undefined) {
  const all = {
    ids: ENGINE_IDS as readonly string[],
    isCheck: false,
    forceCapabilities: false,
  };
  if (target === undefined) return all;
  if (typeof target === "string") return { ...all, ids: [target] };
  return { ...all, ids: [target.check], isCheck: true, forceCapabilities: target.forceCapabilities === true };
}

/** Folder limits depend on Claude's version, which the Runtime may only remember at first. */
async function recheckStaleClaude(
  tools: RuntimeCaller,
  isCurrent: () => boolean,
  harnesses: readonly Harness[],
): Promise<void> {
  const stale = harnesses.find(({ id, enabled, stale }) => id === "claude" && enabled && stale);
  if (!stale || !folderLimitsApply()) return;
  const answer = await listHarnesses(tools, true, "claude");
  // If the stale entry was replaced during the call, the list already holds something newer.
  if (!isCurrent() || !getHarnesses().includes(stale)) return;
  if (!answer.ok) {
    setHarnessError(answer.error);
    return;
  }
  const fresh = answer.data.harnesses.find(({ id }) => id === "claude");
  // An answer without Claude leaves the remembered entry in place.
  if (!fresh) return;
  setHarnesses(withHarness(getHarnesses(), fresh));
  cacheHarnesses(getHarnesses());
}

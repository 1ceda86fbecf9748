import type { Connection } from "@mivo/shared/bridge/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { prepareToSend, type RuntimeCaller, type RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { STATUS_LIST_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { Schedule } from "@mivo/shared/values/schedule";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { featureOff } from "../device/bridge";
import { type HarnessList, listHarnesses } from "../engines/apps/harness-list";
import type { HarnessRefresher } from "../engines/apps/harness-refresher";
import { setCurrentRuntime } from "../stores/current-runtime";
import {
  applySessionStatuses,
  getSessionStatuses,
  listedWithStatus,
  setSessionList,
  setSessionListError,
} from "../stores/sessions";
import type { ConnectionScope } from "./connection-scope";
import type { LocalCopySync } from "./local-copy-sync";
import type { RecordsCatchUp } from "./records-catch-up";
import { listAllRuntimeSessions, listSessionStatuses } from "./session-readers";
import type { SessionStreams } from "./session-streams";
import type { SyncDiagnostics } from "./sync-diagnostics";
import type { ToolsOpener } from "./tools-opener";

/** One reading of the Runtime's state. */
export interface Load {
  readonly number: number;
  readonly signal: AbortSignal;
  /** Whether no other load has taken its place. */
  isCurrent(): boolean;
  /** The newest status of each session that was told of since the load began. */
  readonly statuses: Map<string, SessionStatus>;
  /** The sessions that the Runtime listed; null until it did. */
  listed: ReadonlySet<string> | null;
  /** All that changes is read once the Runtime tells of changes. */
  isWaitingForSocket: boolean;
}

/** Who waits for a part of the load. */
export interface LoadWaiters {
  tools(opened: RuntimeCaller | null): void;
  records(areRead: boolean): void;
}

/** How long the session statuses wait for the list of AI apps, which tells how they are to be read. */
const HARNESS_LIST_PATIENCE_MS = 3000;

type HarnessAnswer = RuntimeCallResult<HarnessList>;

interface StateReaderOptions {
  readonly schedule: Schedule;
  readonly diagnostics: SyncDiagnostics;
  readonly scope: ConnectionScope;
  readonly opener: ToolsOpener;
  readonly copy: LocalCopySync;
  readonly catchUp: RecordsCatchUp;
  readonly harnesses: HarnessRefresher;
  readonly streams: SessionStreams;
  adoptTools(opened: RuntimeCaller | null): void;
}

/** Reads all that the page shows of the Runtime, stage by stage, for as long as the load is the current one. */
export function createStateReader(options: StateReaderOptions) {
  const { schedule, diagnostics, scope, opener, copy, catchUp, harnesses, streams, adoptTools } = options;

  async function readRecords(opened: RuntimeCaller, load: Load): Promise<boolean> {
    const { signal, isCurrent } = load;
    load.isWaitingForSocket = true;
    const waiting = () => scope.ready(opened, signal);
    const isReady = await diagnostics.run("subscription_ready", signal, waiting, Boolean);
    load.isWaitingForSocket = false;
    if (!isReady || !isCurrent()) return false;
    // The socket asks for changes of records as soon as it is ready.
    catchUp.subscription("confirmed");
    const read = () => copy.load(opened, isCurrent, signal);
    return diagnostics.run("record_list", signal, read, (isLoaded) => isLoaded && copy.scanSucceeded());
  }

  /** Reads the AI apps beside all else: the answer may take long, and nothing but them depends on it. */
  function readHarnesses(opened: RuntimeCaller, { number, signal }: Load) {
    const ticket = harnesses.opened();
    const list = () => untilAborted(listHarnesses(opened, false, undefined, signal), signal);
    const listing = diagnostics.run("harness_list", signal, list, (answer) => answer?.ok === true);
    return {
      listing,
      /** Shows them as soon as they are there. */
      async publish(): Promise<void> {
        const answer = await listing;
        if (answer) await harnesses.publishStartup(opened, number, ticket, answer);
      },
    };
  }

  /** The Runtime's app API level; null while it does not tell. */
  async function readLevel(listing: Promise<HarnessAnswer | null>): Promise<number | null> {
    let stopWaiting = () => {};
    const patience = new Promise<null>((resolve) => {
      stopWaiting = schedule(() => resolve(null), HARNESS_LIST_PATIENCE_MS);
    });
    const answer = await Promise.race([listing, patience]);
    stopWaiting();
    return answer?.ok ? answer.data.appApi : null;
  }

  async function readStatuses(opened: RuntimeCaller, { signal, statuses, isCurrent }: Load) {
    const before = new Map(statuses);
    const answer = await listSessionStatuses(opened, signal);
    if (!isCurrent()) return;
    if (!answer.ok) return streams.follower.loadAttention(getSessionStatuses().values());
    // What was told meanwhile is newer than the list.
    const newer = [...statuses.values()].filter((status) => before.get(status.session_id) !== status);
    const newerIds = new Set(newer.map(({ session_id }) => session_id));
    const listed = answer.data.sessions.filter(({ session_id }) => !newerIds.has(session_id));
    applySessionStatuses(listed);
    streams.follower.loadAttention([...listed, ...newer]);
  }

  async function readSessions(opened: RuntimeCaller, load: Load, isLegacy: boolean) {
    const { signal, statuses, isCurrent } = load;
    const listing = () => untilAborted(listAllRuntimeSessions(opened), signal);
    const answer = await diagnostics.run("session_list", signal, listing, (result) => result?.ok === true);
    if (answer === null || !isCurrent()) return;
    if (!answer.ok) return setSessionListError(answer.error);
    if (!featureOff("localHost")) load.listed = new Set(answer.data.map(({ session_id }) => session_id));
    const sessions = answer.data.map((entry) => {
      const status = statuses.get(entry.session_id);
      return status ? listedWithStatus(entry, status) : entry;
    });
    setSessionList(sessions);
    if (isLegacy)
      for (const { session_id, state } of sessions) streams.follower.followLegacy(session_id, state);
  }

  return async function readState(connection: Connection, load: Load, finish: LoadWaiters): Promise<void> {
    const { signal, number, statuses, isCurrent } = load;
    const opening = () => untilAborted(opener.open({ connection, signal }), signal);
    const opened = await diagnostics.run("open_tools", signal, opening, Boolean);
    if (!isCurrent()) return;
    adoptTools(opened);
    finish.tools(opened);
    if (opened === null) return finish.records(false);

    setCurrentRuntime(opened);
    streams.focused.show();
    const { listing, publish } = readHarnesses(opened, load);
    const hasRecords = await readRecords(opened, load).catch((error: unknown) => {
      reportHandledError(error, { site: "runtime.connect" });
      return false;
    });
    finish.records(hasRecords && copy.scanSucceeded());
    if (!isCurrent()) return;

    const level = await readLevel(listing);
    if (!isCurrent()) return;
    const listsStatuses = level === null || level >= STATUS_LIST_APP_API;
    if (!listsStatuses) streams.follower.loadLegacy(statuses.values());
    else if (hasRecords && copy.hasAllStatuses())
      streams.follower.loadAttention(getSessionStatuses().values());
    else await readStatuses(opened, load);
    if (!isCurrent()) return;
    if (hasRecords) await readSessions(opened, load, !listsStatuses);
    if (!isCurrent()) return;

    await streams.focused.duringLoad(opened, number, (stage, work, isOk) =>
      diagnostics.run(stage, signal, () => untilAborted(work(), signal), isOk),
    );
    if (!isCurrent()) return;
    publish().catch((error: unknown) => reportHandledError(error, { site: "runtime.connect" }));
    prepareToSend(opened);
  };
}

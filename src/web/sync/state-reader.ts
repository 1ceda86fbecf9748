import type { Connection } from "@mivo/shared/bridge/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { type RuntimeCaller, type RuntimeCallResult, untilAborted } from "@mivo/shared/runtime/calling/call";
import { CURRENT_APP_API, STATUS_LIST_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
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

interface StateReaderOptions {
  readonly diagnostics: SyncDiagnostics;
  readonly scope: ConnectionScope;
  readonly opener: ToolsOpener;
  readonly copy: LocalCopySync;
  readonly catchUp: RecordsCatchUp;
  readonly harnesses: HarnessRefresher;
  readonly streams: SessionStreams;
  adoptTools(opened: RuntimeCaller | null): void;
}

/** What the first stages of a load found out. */
interface Startup {
  readonly harnesses: RuntimeCallResult<HarnessList>;
  /** Names the list of AI apps among others that are read meanwhile. */
  readonly ticket: number;
  readonly hasRecords: boolean;
}

/** Reads all that the page shows of the Runtime, stage by stage, for as long as the load is the current one. */
export function createStateReader(options: StateReaderOptions) {
  const { diagnostics, scope, opener, copy, catchUp, harnesses, streams, adoptTools } = options;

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

  /** The AI apps and the records, side by side. */
  async function readFirst(opened: RuntimeCaller, load: Load): Promise<Startup | null> {
    const { signal, isCurrent } = load;
    setCurrentRuntime(opened);
    const ticket = harnesses.opened();
    const listing = diagnostics.run(
      "harness_list",
      signal,
      () => untilAborted(listHarnesses(opened, false, undefined, signal), signal),
      (answer) => answer?.ok === true,
    );
    const isCurrentApi = (answer: RuntimeCallResult<HarnessList> | null) =>
      answer?.ok === true && answer.data.appApi >= CURRENT_APP_API;
    async function readRecordsIfCompatible(): Promise<boolean> {
      if (!copy.hasBrowserCopy && !isCurrentApi(await listing)) return false;
      return readRecords(opened, load);
    }
    const [answer, hasRecords] = await Promise.all([listing, readRecordsIfCompatible()]);
    if (answer === null || !isCurrent() || (isCurrentApi(answer) && !hasRecords)) return null;
    return { harnesses: answer, ticket, hasRecords };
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

    const startup = await readFirst(opened, load).catch((error: unknown) => {
      reportHandledError(error, { site: "runtime.connect" });
      return null;
    });
    finish.records(startup?.hasRecords === true && copy.scanSucceeded());
    if (startup === null || !isCurrent()) return;

    const appApi = startup.harnesses.ok ? startup.harnesses.data.appApi : 0;
    const listsStatuses = appApi >= STATUS_LIST_APP_API;
    if (listsStatuses) await readStatuses(opened, load);
    else streams.follower.loadLegacy(statuses.values());
    if (!isCurrent()) return;
    if (startup.hasRecords) await readSessions(opened, load, !listsStatuses);
    if (!isCurrent()) return;

    await streams.focused.duringLoad(opened, number, (stage, work, isOk) =>
      diagnostics.run(stage, signal, () => untilAborted(work(), signal), isOk),
    );
    if (isCurrent()) await harnesses.publishStartup(opened, number, startup.ticket, startup.harnesses);
  };
}

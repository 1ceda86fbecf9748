/*
 * Keeps the moves of a chat's work between sessions in one SQLite table, found by source session
 * and request. The statements are prepared once and shared by the functions that createMoveStore
 * returns. Reads turn a row into a Move; changes read the whole row, lay the new values over it
 * and write it back with one UPDATE that raises the version. The start, the ids made ahead for the
 * sessions and the last event carried over live together as JSON in accepted_cutoff_json, so a
 * change to one of them has to carry the others along.
 */
import { digestOf } from "@mivo/node/digest";
import type { ContinuationStart } from "@mivo/shared/runtime/protocol/continuation-start";
import type {
  ContinuationFailure,
  ContinuationStatus,
} from "@mivo/shared/runtime/protocol/continuation-status";
import type { ContinuationProgress } from "@mivo/shared/runtime/protocol/events";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { Database } from "better-sqlite3";

/** What names a move: the session whose work moves, and the request for it. */
export interface MoveKey {
  readonly session_id: string;
  readonly request_id: string;
}

/** The move of a chat's work from one session to the next. */
export interface Move {
  readonly start: ContinuationStart;
  readonly status: ContinuationStatus;
  /** The part of the status that the sessions' own statuses and events tell. */
  readonly progress: ContinuationProgress;
  /** The last event that went along; null until the work has moved. */
  readonly throughSeq: number | null;
}

type Phase = ContinuationProgress["phase"];

/**
 * What a caller may change in a move. A member left out keeps what the row holds, while null for
 * `selected` or `failure` clears it.
 */
export interface MoveChange {
  readonly phase?: Phase;
  readonly selected?: ContinuationProgress["selected"];
  readonly compact_session_id?: string;
  readonly target_session_id?: string;
  readonly handoff?: string;
  readonly failure?: ContinuationFailure | null;
  readonly throughSeq?: number;
}

interface Row {
  readonly source_session_id: string;
  readonly request_id: string;
  readonly version: number;
  /**
   * Digest of the start with which the move began; isSame compares against it to tell a repeated
   * request from a different one under the same id.
   */
  readonly request_hash: string;
  readonly reason: "manual" | "quota";
  readonly phase: Phase;
  readonly cancel_requested: 0 | 1;
  readonly repair_used: 0 | 1;
  readonly selected_harness: string | null;
  readonly selected_model: string | null;
  readonly compact_session_id: string | null;
  readonly target_session_id: string | null;
  readonly handoff: string | null;
  readonly failure_json: string | null;
  /**
   * JSON of an Accepted, so it holds more than a cutoff: the start and the session ids as well.
   */
  readonly accepted_cutoff_json: string;
}

/** What a row holds beside its columns. */
interface Accepted {
  readonly start: ContinuationStart;
  /**
   * Ids made ahead for the compact and target sessions. The columns compact_session_id and
   * target_session_id are separate and stay null until a change sets them.
   */
  readonly sessions: ContinuationStatus["phase_session_ids"];
  readonly through_seq: number | null;
}

/**
 * The phases that count as under way, shared by `current` and `unfinished`. A phase missing here,
 * such as 'complete' or 'cancelled', counts as ended, so a new working phase has to be added to
 * this list too.
 */
const IN_PROGRESS = "phase IN ('waiting', 'preparing', 'compacting', 'continuing', 'abandoning')";

/**
 * JSON.stringify keeps the order of members, so equal values in another order give another hash.
 */
const hashOf = (start: ContinuationStart): string => digestOf(JSON.stringify(start));

export type MoveStore = ReturnType<typeof createMoveStore>;

/** The table of the moves between sessions. Each change raises the version by which callers know it. */
export function createMoveStore(database: Database, now: () => number) {
  const select = (where: string) => `SELECT * FROM session_continuations WHERE ${where}`;
  // Where two rows have the same created_at, rowid decides: with rowids 4 and 5, `latest` gives 5
  // and `all` gives 4, then 5. The UPDATE leaves created_at alone, so a move that begins again
  // keeps its place in that order.
  const sql = {
    one: database.prepare<[string, string], Row>(select("source_session_id = ? AND request_id = ?")),
    current: database.prepare<[string], Row>(select(`source_session_id = ? AND ${IN_PROGRESS}`)),
    latest: database.prepare<[string], Row>(
      `${select("source_session_id = ?")} ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    ),
    all: database.prepare<[string], Row>(`${select("source_session_id = ?")} ORDER BY created_at, rowid`),
    unfinished: database.prepare<[], Row>(select(IN_PROGRESS)),
    into: database.prepare<[string], Row>(select("target_session_id = ? AND phase = 'complete'")),
    insert: database.prepare(
      `INSERT INTO session_continuations (source_session_id, request_id, version, request_hash, reason, trigger_seq, phase,
         cancel_requested, repair_used, accepted_cutoff_json, model_work_ms, created_at, updated_at)
       VALUES (@session_id, @request_id, 1, @hash, @reason, @trigger_seq, 'waiting', 0, 0, @accepted, 0, @at, @at)`,
    ),
    update: database.prepare(
      `UPDATE session_continuations SET version = version + 1, phase = @phase, selected_harness = @selected_harness,
         selected_model = @selected_model, compact_session_id = @compact_session_id,
         target_session_id = @target_session_id, handoff = @handoff, failure_json = @failure_json,
         cancel_requested = @cancel_requested, accepted_cutoff_json = @accepted_cutoff_json, updated_at = @at
       WHERE source_session_id = @source_session_id AND request_id = @request_id`,
    ),
  };

  const acceptedOf = (row: Row): Accepted => JSON.parse(row.accepted_cutoff_json);
  // Joins the columns with the parsed JSON. The progress is given twice, on its own and spread
  // into the status, so both carry the same version and phase.
  function read(row: Row): Move {
    const { start, sessions, through_seq } = acceptedOf(row);
    const progress = progressOf(row);
    return {
      start,
      progress,
      throughSeq: through_seq,
      status: {
        ...progress,
        session_id: row.source_session_id,
        phase_session_ids: sessions,
        reason: row.reason,
        handoff: row.handoff,
        failure: row.failure_json === null ? null : JSON.parse(row.failure_json),
      },
    };
  }
  const readOne = (row: Row | undefined): Move | null => (row ? read(row) : null);
  // For callers that need the row to exist: it throws where the `find` returned below gives null.
  const find = ({ session_id, request_id }: MoveKey): Row => {
    const row = sql.one.get(session_id, request_id);
    if (!row) throw new Error(`The move ${request_id} is gone`);
    return row;
  };
  const newSessions = () => ({ compact: `ses_${newUuidV7(now())}`, target: `ses_${newUuidV7(now())}` });
  // Expects a full row, since the UPDATE sets its columns from it whether they changed or not. The
  // version is raised in SQL, so the row in hand is out of date afterwards and is read again: a
  // row of version 3 comes back as a move of version 4.
  const write = (row: Row): Move => {
    sql.update.run({ ...row, at: now() });
    return read(find({ session_id: row.source_session_id, request_id: row.request_id }));
  };

  return {
    find: ({ session_id, request_id }: MoveKey) => readOne(sql.one.get(session_id, request_id)),
    // False also where there is no such move, because undefined equals no hash.
    isSame: (start: ContinuationStart) =>
      sql.one.get(start.session_id, start.request_id)?.request_hash === hashOf(start),
    /** The one under way from the session. */
    current: (session: string) => readOne(sql.current.get(session)),
    /** The last one from the session, however it went. */
    latest: (session: string) => readOne(sql.latest.get(session)),
    allFrom: (session: string) => sql.all.all(session).map(read),
    unfinished: () => sql.unfinished.all().map(read),
    /** The one that brought the work into the session. */
    into: (session: string) => readOne(sql.into.get(session)),

    // Inserts the move as waiting, at version 1, with fresh session ids. The reason column holds
    // only "quota" or "manual", while the start kept in the JSON retains the reason as it was
    // given.
    begin(start: ContinuationStart): Move {
      const accepted: Accepted = { start, sessions: newSessions(), through_seq: null };
      const { session_id, request_id, trigger_seq } = start;
      sql.insert.run({
        session_id,
        request_id,
        trigger_seq,
        hash: hashOf(start),
        at: now(),
        // Of an app that was removed the person hears as of a choice of their own.
        reason: start.reason === "quota" ? "quota" : "manual",
        accepted: JSON.stringify(accepted),
      });
      return read(find(start));
    },
    /** Begins anew, with sessions of its own. */
    beginAgain(key: MoveKey): Move {
      const row = find(key);
      // The spread comes first so that the resets below win over the old values. The start and
      // through_seq stay as they were; only the sessions in the JSON are replaced, so the new
      // attempt does not reuse the ids of the earlier one.
      return write({
        ...row,
        phase: "waiting",
        cancel_requested: 0,
        failure_json: null,
        handoff: null,
        selected_harness: null,
        selected_model: null,
        compact_session_id: null,
        target_session_id: null,
        accepted_cutoff_json: JSON.stringify({ ...acceptedOf(row), sessions: newSessions() }),
      });
    },
    // The members left in `fields` bear the names of columns and go into the row as they are; the
    // three named here need translation first. A `selected` of null empties both harness and
    // model, and a `failure` of null empties failure_json.
    change(key: MoveKey, { selected, failure, throughSeq, ...fields }: MoveChange): Move {
      const row = find(key);
      // A spread of false adds nothing, so each condition that fails leaves its columns untouched.
      // The phase "cancelled" also sets cancel_requested, so the two agree without the caller's
      // help.
      return write({
        ...row,
        ...fields,
        ...(selected !== undefined && {
          selected_harness: selected?.harness ?? null,
          selected_model: selected?.model ?? null,
        }),
        ...(failure !== undefined && { failure_json: failure && JSON.stringify(failure) }),
        ...(fields.phase === "cancelled" && { cancel_requested: 1 }),
        ...(throughSeq !== undefined && {
          accepted_cutoff_json: JSON.stringify({ ...acceptedOf(row), through_seq: throughSeq }),
        }),
      });
    },
  };
}

/**
 * The harness alone decides whether something is selected; with a harness and no model, the model
 * is null inside the selection. The 0 and 1 of the table become booleans here.
 */
const progressOf = (row: Row): ContinuationProgress => ({
  contract_version: 1,
  request_id: row.request_id,
  version: row.version,
  phase: row.phase,
  cancel_requested: row.cancel_requested === 1,
  repair_used: row.repair_used === 1,
  selected:
    row.selected_harness === null ? null : { harness: row.selected_harness, model: row.selected_model },
  compact_session_id: row.compact_session_id,
  target_session_id: row.target_session_id,
});

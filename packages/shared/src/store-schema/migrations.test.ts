/*
 * Runs the migration chains on stores in memory and checks the schema, the data that survives and
 * the rules that the finished store enforces. One group stops the chains part way, fills in rows
 * of an older shape and then runs the rest. Another starts each test from a finished store and
 * looks at refusals, change numbers, attachments and chat history. The last group runs the final
 * application step again over messages written in an older form. The small insert helpers fill in
 * required columns, so a test names only what matters to it.
 */
import Database from "better-sqlite3";
import { beforeEach, describe, expect, it } from "vitest";
import { UUID_V7 } from "../runtime/protocol/ids";
import { APP_MIGRATIONS } from "./app";
import { CORE_MIGRATIONS, type MigrationStep } from "./core";
import { SCHEMA_VERSION } from "./version";

type Store = Database.Database;
/**
 * `Buffer` is there for BLOB columns such as an install's archive.
 */
type Row = Record<string, string | number | null | Buffer>;

/** Applies steps as a store does: each whole or not at all, and no row left pointing at nothing. */
function migrate(store: Store, steps: readonly MigrationStep[]): void {
  // Within a transaction this setting could not be changed any more.
  store.pragma("foreign_keys = off");
  // Each step has a transaction of its own, so a failure keeps the steps before it and undoes only
  // the one that failed.
  for (const step of steps) {
    store.transaction(() => {
      store.exec(step.sql);
      step.applied?.(store);
      // With enforcement off, SQLite does not object to broken references by itself. The check
      // lists them, and a failed expectation throws inside the transaction, which rolls the step
      // back.
      expect(store.pragma("foreign_key_check")).toEqual([]);
    })();
  }
  // The tests below count on this: without it neither cascades nor refused references would
  // happen.
  store.pragma("foreign_keys = on");
}

/**
 * Runs the whole core chain before the application's, the order in which a new store meets them.
 * Each call opens a separate database, so tests share no rows.
 */
function newStore(): Store {
  const store = new Database(":memory:");
  migrate(store, [...CORE_MIGRATIONS, ...APP_MIGRATIONS]);
  return store;
}

/**
 * Table and column names become part of the SQL text, while values are bound. Keys and values of
 * one object come in the same order, which keeps each value with its column.
 */
function insert(store: Store, table: string, row: Row): void {
  const columns = Object.keys(row);
  const places = columns.map(() => "?").join(", ");
  store.prepare(`INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places})`).run(...Object.values(row));
}

/**
 * `more` is spread last, so it can override any default, including `mode`. The default `auto` is
 * allowed by the baseline as well as by the finished schema, so the helper works at each stage of
 * the chain.
 */
function insertSession(store: Store, id: string, more: Row = {}): void {
  // Sessions refer to a group, and this runs for each session, so a group that is already there
  // must not cause an error.
  store.exec("INSERT OR IGNORE INTO groups (id) VALUES ('group')");
  const session = { id, harness_id: "claude", kind: "spawned", group_id: "group", cwd: "/", state: "done" };
  // `turns` is 1, which the refusal test for `latest_person_turn` relies on when it tries 2.
  const limits = { isolation: "none", heartbeat_s: 1, max_depth: 1, created_at: 1, turns: 1 };
  insert(store, "sessions", { ...session, ...limits, mode: "auto", ...more });
}

/**
 * `seq` also serves as the time, so events of one session are ordered alike by both.
 */
function insertEvent(store: Store, session: string, seq: number, type: string, payload: object = {}): void {
  insert(store, "events", { session_id: session, seq, at: seq, type, payload_json: JSON.stringify(payload) });
}

/**
 * A null value is stored as SQL NULL and not as the JSON text `null`. The store treats such a row
 * as the mark of a removed record.
 */
function insertRecord(store: Store, collection: string, id: string, value: object | null): void {
  const json = value === null ? null : JSON.stringify(value);
  insert(store, "app_records", { collection, id, version: 1, value_json: json, updated_at: 1 });
}

/**
 * The members that a chat record must have, with these types and this version, before it gets any
 * history segments.
 */
const owner = { version: 1, organization_id: "organization", user_id: "person" };

/**
 * A completed continuation from session `a`. Tests spread it first and then override single
 * members, so the order within their object literals matters.
 */
const continuation = {
  source_session_id: "a",
  request_id: "request",
  version: 1,
  request_hash: "hash",
  reason: "manual",
  phase: "complete",
  cancel_requested: 0,
  repair_used: 0,
  accepted_cutoff_json: "{}",
  model_work_ms: 0,
  created_at: 1,
  updated_at: 1,
};

/** The values of a one-column query. */
const values = (store: Store, sql: string) => store.prepare(sql).pluck().all();

describe("the migration chains", () => {
  it("build a store from nothing", () => {
    const store = newStore();
    // The expected value is 655,360 + 28 = 655,388. It is written out rather than derived, so a
    // new version has to be entered here too.
    expect(SCHEMA_VERSION).toBe(10 * 65_536 + 28);
    expect(values(store, "SELECT store_id FROM runtime_meta")).toEqual([
      expect.stringMatching(new RegExp(`^${UUID_V7}$`)),
    ]);
    expect(store.pragma("integrity_check", { simple: true })).toBe("ok");
    // The baseline puts 31 columns before `runner_id`, so the slice starts there and shows what
    // later steps added, in the order of the finished table.
    expect(values(store, "SELECT name FROM pragma_table_info('sessions')").slice(31)).toEqual([
      "runner_id",
      "writable_dirs",
      "ask_paths",
      "helper",
      "effort_level",
      "context_size",
      "change_seq",
      "truncated_through",
      "latest_person_turn",
      "requested_cwd",
      "fast",
    ]);
  });

  // Splits both chains so that three application steps run before the third core step. This is the
  // order that a store sees when it was updated between releases of the two layers.
  it("reach the same columns in a store whose application layer came before later core steps", () => {
    const store = new Database(":memory:");
    migrate(store, [...CORE_MIGRATIONS.slice(0, 2), ...APP_MIGRATIONS.slice(0, 3)]);
    migrate(store, [...CORE_MIGRATIONS.slice(2), ...APP_MIGRATIONS.slice(3)]);
    // Sorted by name, because a column's position depends on the order in which the steps ran.
    const columns = "SELECT name FROM pragma_table_info('sessions') ORDER BY name";
    expect(values(store, columns)).toEqual(values(newStore(), columns));
  });

  it("keep what a store in use holds", () => {
    const store = new Database(":memory:");
    // Stops just before the seventh core step, the one that raises the message limit, so that
    // groups can be stored with older limits.
    migrate(store, CORE_MIGRATIONS.slice(0, 6));
    // Only a limit of exactly 500 is to be raised. `JSON.stringify` leaves out an undefined
    // member, so `none` is stored without any limit.
    for (const [id, caps] of Object.entries({ old: 500, own: 501, none: undefined })) {
      insert(store, "groups", { id, caps_json: JSON.stringify({ max_messages_per_hour: caps }) });
    }
    migrate(store, [...CORE_MIGRATIONS.slice(6), ...APP_MIGRATIONS.slice(0, 1)]);
    // Sorted by id the groups are `none`, `old` and `own`: no limit stays none, 500 becomes
    // 100,000 and 501 is left alone.
    expect(values(store, "SELECT caps_json ->> 'max_messages_per_hour' FROM groups ORDER BY id")).toEqual([
      null,
      100_000,
      501,
    ]);

    // One session for each mode that the baseline allows, so each case of the narrowing is
    // covered.
    const modes = { a: "ask", b: "auto_edit", c: "yolo", d: "auto" };
    // `a` is inserted first, because the other three name it as their parent and foreign keys are
    // on again.
    for (const [id, mode] of Object.entries(modes)) {
      insertSession(store, id, {
        mode,
        native_handle: `handle ${id}`,
        parent_session_id: id === "a" ? null : "a",
      });
      const spawn = { spawn_id: id, at: 1, session_id: id, requires_json: "[]", candidates_json: "[]", mode };
      insert(store, "routing_log", spawn);
      // The extra member makes this an object with more than the mode in it, as a real result
      // would be.
      const result = JSON.stringify({ mode, other: 1 });
      insert(store, "spawn_keys", {
        caller: "c",
        key: id,
        payload_hash: "h",
        session_id: id,
        result_json: result,
      });
    }
    insertEvent(store, "a", 1, "text");
    // This event and the turn with `rewound: 1` are expected to disappear, while their neighbours
    // stay.
    insertEvent(store, "a", 2, "merged");
    const turn = { session_id: "a", prompt: "Hello" };
    insert(store, "session_turns", { ...turn, turn: 1, rewound: 0 });
    insert(store, "session_turns", { ...turn, turn: 2, rewound: 1 });
    // Rows in `outbox` and `questions` go with their session. They would be lost if a step
    // replaced the `sessions` table while foreign keys were on, so their survival is worth
    // checking.
    const entry = { session_id: "a", key: "k", ordinal: 1, text: "Wait", state: "held" };
    insert(store, "outbox", { ...entry, accepted_at: 1, updated_at: 1 });
    insert(store, "questions", { request_id: "q", session_id: "a", request_json: "{}" });
    // Modes also sit inside stored JSON, at the top level in one column and under `start` in the
    // other. Both have to be narrowed, and `commit_turns` has to go.
    insert(store, "session_continuations", {
      ...continuation,
      target_session_id: "b",
      prepared_json: JSON.stringify({ mode: "ask", commit_turns: true }),
      accepted_cutoff_json: JSON.stringify({ start: { mode: "auto_edit" } }),
    });
    insertRecord(store, "threads", "t", { title: "Thread" });
    // `a` is listed twice and `gone` has no session, so only two segments, `a` and `b`, may come
    // of this.
    insertRecord(store, "chats", "z", { ...owner, session_ids: ["a", "b", "a", "gone"] });

    // Runs everything after the first application step over the older rows inserted above.
    migrate(store, APP_MIGRATIONS.slice(1));

    // In the order a to d: `ask` and `auto_edit` become `auto`, while `yolo` and `auto` stay as
    // they were.
    const narrowed = ["auto", "auto", "yolo", "auto"];
    expect(values(store, "SELECT mode FROM sessions ORDER BY id")).toEqual(narrowed);
    expect(values(store, "SELECT mode FROM routing_log ORDER BY spawn_id")).toEqual(narrowed);
    expect(values(store, "SELECT result_json ->> 'mode' FROM spawn_keys ORDER BY key")).toEqual(narrowed);
    expect(
      store.prepare("SELECT prepared_json, accepted_cutoff_json FROM session_continuations").get(),
    ).toEqual({
      prepared_json: '{"mode":"auto"}',
      accepted_cutoff_json: '{"start":{"mode":"auto"}}',
    });
    expect(values(store, "SELECT type FROM events")).toEqual(["text"]);
    expect(values(store, "SELECT turn FROM session_turns")).toEqual([1]);
    expect(values(store, "SELECT text FROM outbox")).toEqual(["Wait"]);
    expect(values(store, "SELECT request_id FROM questions")).toEqual(["q"]);
    // Each session's `native_handle` is expected to turn up as the conversation id of its history
    // reference.
    expect(values(store, "SELECT native_json ->> 'conversation_id' FROM session_history_refs")).toEqual(
      Object.keys(modes).map((id) => `handle ${id}`),
    );
    expect(values(store, "SELECT session_id FROM app_history_segments ORDER BY session_id")).toEqual([
      "a",
      "b",
    ]);
    // Sessions come first, then records, each in the order of their keys.
    expect(values(store, "SELECT change_seq FROM sessions ORDER BY id")).toEqual([1, 2, 3, 4]);
    // The four sessions took 1 to 4, so the chat gets 5 and the thread 6. A later step that
    // changed one of these rows through the triggers would show up here as a higher number.
    expect(values(store, "SELECT change_seq FROM app_records ORDER BY collection, id")).toEqual([5, 6]);
    expect(values(store, "SELECT change_seq FROM runtime_meta")).toEqual([6]);
  });
});

describe("a store", () => {
  let store: Store;
  // Each test gets a new store, so a refused or half-done write cannot affect the next one.
  beforeEach(() => {
    store = newStore();
    for (const id of ["a", "b", "c"]) insertSession(store, id);
  });

  // Has no `state`; each case adds its own, since the rule about the archive depends on it.
  const install = {
    key: "k",
    operation_id: "o",
    caller: "local",
    plan_json: "{}",
    created_at: 1,
    updated_at: 1,
  };
  // The two session ids are left to each case, because they are what the cases vary.
  const link = { through_seq: 1, opener_seq: 1, handoff: "", history_refs_json: "[]" };
  // Each case gives a pattern for the message as well as the write. A write that failed for some
  // other reason, such as a missing column, would not match and so would not pass.
  const refusals: readonly [what: string, message: RegExp, write: (store: Store) => void][] = [
    ["a second identity", /id = 1/, (to) => insert(to, "runtime_meta", { id: 2, store_id: "x" })],
    ["a former mode", /mode IN/, (to) => insertSession(to, "d", { mode: "ask" })],
    ["a context of no size", /context_size/, (to) => insertSession(to, "d", { context_size: 0 })],
    ["a turn not taken", /latest_person_turn/, (to) => insertSession(to, "d", { latest_person_turn: 2 })],
    [
      "two active runners of one name",
      /UNIQUE.*runners\.name/,
      (to) => {
        // A revoked runner does not hold its name, so the second insert succeeds and the third one
        // clashes with the second.
        insert(to, "runners", { id: "1", name: "desk", created_at: 1, revoked_at: 2 });
        insert(to, "runners", { id: "2", name: "desk", created_at: 1 });
        insert(to, "runners", { id: "3", name: "desk", created_at: 1 });
      },
    ],
    [
      "a session that continues itself",
      /target_session_id <> source_session_id/,
      (to) =>
        insert(to, "session_context_links", { ...link, target_session_id: "a", source_session_id: "a" }),
    ],
    [
      "a changed boundary",
      /completed context boundary is immutable/,
      (to) => {
        // The insert is allowed; what must fail is the update after it.
        insert(to, "session_context_links", { ...link, target_session_id: "b", source_session_id: "a" });
        to.exec("UPDATE session_context_links SET through_seq = 2");
      },
    ],
    [
      "a compacting session that is another continuation's target",
      /continuation phase session already owned/,
      (to) => {
        // `c` becomes the target of the continuation of `a`, so the continuation of `b` may not
        // use it as its compacting session.
        insert(to, "session_continuations", { ...continuation, target_session_id: "c" });
        const other = { ...continuation, source_session_id: "b" };
        insert(to, "session_continuations", { ...other, compact_session_id: "c" });
      },
    ],
    [
      "a second open continuation",
      /UNIQUE.*source_session_id/,
      (to) => {
        // The two request ids differ, so it is the shared source session that clashes while both
        // continuations are unfinished.
        insert(to, "session_continuations", { ...continuation, phase: "waiting" });
        insert(to, "session_continuations", { ...continuation, phase: "preparing", request_id: "second" });
      },
    ],
    [
      "a pending install without its archive",
      /state = 'pending'/,
      (to) => insert(to, "marketplace_installs", { ...install, state: "pending" }),
    ],
    [
      "a settled install that still has its archive",
      /state = 'pending'/,
      (to) => {
        // The outcome is filled in, which leaves the archive as the part that does not fit a
        // settled install.
        const settled = { ...install, state: "settled", outcome_json: "{}" };
        insert(to, "marketplace_installs", { ...settled, archive: Buffer.from("zip") });
      },
    ],
  ];
  it.each(refusals)("refuses %s", (_what, message, write) => {
    expect(() => write(store)).toThrow(message);
  });

  // Reads the current number from the single row; tests compare two readings, so they do not
  // depend on how many rows the setup made.
  const counter = () => Number(values(store, "SELECT change_seq FROM runtime_meta")[0]);

  it("numbers what changes, and nothing else", () => {
    // The cases run one after another on the same store, so their order matters. The second write
    // of `truncated_through = 5` raises nothing because the value is already 5. A `text` event
    // raises nothing, whereas a `done` event stamps its session.
    const cases: readonly [change: string, raises: number][] = [
      ["UPDATE sessions SET state = 'running' WHERE id = 'a'", 1],
      ["UPDATE sessions SET fast = 1 WHERE id = 'a'", 1],
      ["UPDATE sessions SET truncated_through = 5 WHERE id = 'a'", 1],
      ["UPDATE sessions SET truncated_through = 5 WHERE id = 'a'", 0],
      ["UPDATE sessions SET last_event_at = 5 WHERE id = 'a'", 0],
      ["INSERT INTO events VALUES ('a', 1, 7, 'text', '{}')", 0],
      ["INSERT INTO events VALUES ('a', 2, 8, 'done', '{}')", 1],
      [
        "INSERT INTO app_records (collection, id, version, value_json, updated_at) VALUES ('x', 'r', 1, '1', 1)",
        1,
      ],
      ["UPDATE app_records SET value_json = NULL, version = 2", 1],
      ["DELETE FROM sessions WHERE id = 'b'", 1],
    ];
    for (const [change, raises] of cases) {
      const before = counter();
      store.exec(change);
      // The statement is part of the compared value, so a failure shows which change raised the
      // counter by a wrong amount.
      expect([change, counter() - before]).toEqual([change, raises]);
    }
    const session = store.prepare("SELECT change_seq, last_event_at FROM sessions WHERE id = 'a'").get();
    // The `done` event was the last change to stamp `a`. Inserting the record, clearing it and
    // deleting `b` each raised the counter once more, hence minus 3. `last_event_at` is 8 because
    // that event overwrote the 5 set by hand, and the `text` event at 7 left it alone.
    expect(session).toEqual({ change_seq: counter() - 3, last_event_at: 8 });
    const [deletedAt] = values(store, "SELECT deleted_at FROM deleted_sessions WHERE id = 'b'");
    // A loose bound of one minute is enough to show that the trigger writes milliseconds and not
    // seconds.
    expect(Math.abs(Number(deletedAt) - Date.now())).toBeLessThan(60_000);
  });

  it("remembers the highest purged deletion", () => {
    const floor = "SELECT compaction_floor FROM runtime_meta";
    // A null value makes this a deletion mark. Its number is read right away, before the next
    // record raises the counter.
    insertRecord(store, "drafts", "removed", null);
    const removed = counter();
    insertRecord(store, "drafts", "kept", {});
    // This record still had a value, so deleting it leaves the floor at 0, although its number is
    // higher than that of the mark.
    store.exec("DELETE FROM app_records WHERE id = 'kept'");
    expect(values(store, floor)).toEqual([0]);
    store.exec("DELETE FROM app_records WHERE id = 'removed'");
    expect(values(store, floor)).toEqual([removed]);
  });

  it("marks the attachments that messages name", () => {
    const file = { kind: "image", media_type: "image/png", bytes: 1, created_at: 1, uploaded_at: 1 };
    // Each id names the place that will mention the attachment; `nobody` is mentioned nowhere.
    for (const id of ["event", "outbox", "continuation", "nobody"]) {
      insert(store, "attachments", { ...file, id, sha256: id });
    }
    insertEvent(store, "a", 1, "user_message", { attachments: [{ attachment_id: "event" }] });
    // This event and the second outbox entry name no attachments, so the marking also has to cope
    // with rows that have no list.
    insertEvent(store, "a", 2, "user_message");
    const entry = { session_id: "a", ordinal: 1, text: "", state: "held", accepted_at: 1, updated_at: 1 };
    insert(store, "outbox", { ...entry, key: "1", attachments_json: '[{"attachment_id":"outbox"}]' });
    insert(store, "outbox", { ...entry, key: "2" });
    const start = { attachments: [{ attachment_id: "continuation" }] };
    // Here the attachment is named deep inside the JSON of the accepted cutoff, under `start`.
    insert(store, "session_continuations", {
      ...continuation,
      accepted_cutoff_json: JSON.stringify({ start }),
    });
    expect(values(store, "SELECT id FROM attachments WHERE NOT referenced")).toEqual(["nobody"]);
  });

  it("drops a chat's uploads and client context when another person owns it", () => {
    // Ties an upload to a chat record by collection and record id, the two values by which the
    // chat's removal of uploads can be seen.
    const bind = (upload: string, record: string) => {
      const binding = {
        upload_id: upload,
        runtime: "r",
        owner: "o",
        reference_key: "k",
        collection: "chats",
      };
      insert(store, "attachment_bindings", { ...binding, record_id: record, metadata_json: "{}" });
    };
    // Both chats get the same set of rows, so the only difference between them is which member is
    // changed below.
    for (const id of ["moved", "renamed"]) {
      insertRecord(store, "chats", id, owner);
      insertRecord(store, "_chat_client_context", id, {});
      bind(`upload ${id}`, id);
    }
    // Changing the person must clear the bindings and the client context, while the title change
    // that follows must leave both alone.
    store.exec(
      "UPDATE app_records SET value_json = json_set(value_json, '$.user_id', 'other') WHERE id = 'moved'",
    );
    store.exec(
      "UPDATE app_records SET value_json = json_set(value_json, '$.title', 'New') WHERE id = 'renamed'",
    );
    expect(values(store, "SELECT record_id FROM attachment_bindings")).toEqual(["renamed"]);
    expect(values(store, "SELECT id FROM app_records WHERE collection = '_chat_client_context'")).toEqual([
      "renamed",
    ]);
  });

  describe("with a chat's history", () => {
    // Asks the full-text index and not the message table, so a message that was deleted without
    // being taken out of the index would still be found.
    const found = () =>
      values(store, "SELECT rowid FROM app_history_fts WHERE app_history_fts MATCH 'harbour' ORDER BY rowid");
    beforeEach(() => {
      // The insert trigger creates the segments for `a` and `b` here. The messages below refer to
      // them, so the chat has to come first.
      insertRecord(store, "chats", "chat", { ...owner, title: "Old", session_ids: ["a", "b"] });
      // The array index becomes the message id and thus the row id in the index: 0 is the message
      // of `a`, and 1 that of `b`.
      for (const [id, session] of ["a", "b"].entries()) {
        const event = { session_id: session, seq: 1, at: 1, type: "user_message" };
        // A message refers to its context event by session and `seq`, so the event must be stored
        // before it.
        insert(store, "session_context_events", { ...event, payload_bytes: 1, payload_sha256: "" });
        const message = { id, chat_id: "chat", session_id: session, seq: 1, at: 1, role: "user" };
        insert(store, "app_history_messages", { ...message, text: "The harbour at night" });
      }
      // Marks both segments as read up to 1, so that a reset to 0 can be seen.
      store.exec("UPDATE app_history_segments SET scan_seq = 1");
    });

    // `json(...)` makes the new value real JSON; without it an array would be stored as a string.
    // No WHERE clause is needed, because the chat is the only record.
    const changeChat = (member: string, json: string) =>
      `UPDATE app_records SET value_json = json_set(value_json, '$.${member}', json('${json}'))`;
    // The first list holds the messages still found, the second the `scan_seq` of the remaining
    // segments by session id. A new set of sessions rebuilds them all, so even `b`, which stays in
    // the chat, returns to 0. A helper loses its message but keeps a reset segment, whereas a
    // deleted session loses the segment too.
    it.each([
      ["a new title", changeChat("title", '"New"'), [0, 1], [1, 1]],
      ["another set of sessions", changeChat("session_ids", '["b","c"]'), [], [0, 0]],
      ["a removed chat", "UPDATE app_records SET value_json = NULL", [], []],
      [
        "a session that turns out to be a helper",
        "UPDATE sessions SET helper = 1 WHERE id = 'a'",
        [1],
        [0, 1],
      ],
      ["a session's new scope", "INSERT INTO app_session_scopes VALUES ('b', 'x')", [0], [1, 0]],
      [
        "a continued session",
        "INSERT INTO session_context_links VALUES ('c', 'b', 1, 1, '', '[]')",
        [0],
        [1, 0],
      ],
      ["a deleted session", "DELETE FROM sessions WHERE id = 'a'", [1], [1]],
    ])("%s leaves what it cannot have altered", (_what, change, messages, scanned) => {
      // Shows that both messages were indexed before the change, so an empty result afterwards
      // means something.
      expect(found()).toEqual([0, 1]);
      store.exec(change);
      expect(found()).toEqual(messages);
      expect(values(store, "SELECT scan_seq FROM app_history_segments ORDER BY session_id")).toEqual(scanned);
    });
  });
});

describe("lists of shared documents in older messages", () => {
  // Writes the heading and one `- ` line for each target, the form in which older messages carried
  // their documents.
  const list = (...targets: string[]) =>
    `I am sharing these documents with you:\n${targets.map((target) => `- ${target}`).join("\n")}`;
  // Takes the last application step, which `newStore` has already run once. The step therefore has
  // to bear a second run, and a step added after it would be picked up here in its place.
  const migrateHistory = (store: Store) => migrate(store, APP_MIGRATIONS.slice(-1));

  const named = (...names: string[]) => names.map((name) => ({ name }));
  // `left` gives the texts that should remain, and null means that the message stays as it was. In
  // the first case the path is not among the attachments, yet the list goes, since the one
  // attachment is in it. In the third, `b.pdf` is attached but not listed, so the list stays.
  it.each([
    ["goes", `See these\n\n${list("report.pdf", "/home/a/notes")}`, named("report.pdf"), ["See these"]],
    ["takes a message that is nothing else with it", list("report.pdf"), named("report.pdf"), []],
    ["stays when it lacks an attachment", `See\n\n${list("a.pdf")}`, named("a.pdf", "b.pdf"), null],
    ["stays when the person wrote it", `See\n\n${list("notes.txt")}`, [], null],
  ])("%s", (_what, text, attachments, left) => {
    const store = newStore();
    insertSession(store, "a");
    insertRecord(store, "chats", "chat", { ...owner, session_ids: ["a"] });
    // The attachments stand in the event's payload, not in the history message, so the step has to
    // compare the two.
    insertEvent(store, "a", 1, "user_message", { text, source: "prompt", attachments });
    const event = {
      session_id: "a",
      seq: 1,
      at: 1,
      type: "user_message",
      payload_bytes: 1,
      payload_sha256: "",
    };
    // The chat above created the segment and this creates the event; the history message below
    // refers to both.
    insert(store, "session_context_events", event);
    const message = { chat_id: "chat", session_id: "a", seq: 1, at: 1, role: "user", text };
    insert(store, "app_history_messages", message);
    migrateHistory(store);
    expect(values(store, "SELECT text FROM app_history_messages")).toEqual(left ?? [text]);
    // `sharing` occurs only in the heading of the list. One hit means that the list is still
    // indexed, and none means that the index followed the change.
    const indexed = values(store, "SELECT rowid FROM app_history_fts WHERE app_history_fts MATCH 'sharing'");
    expect(indexed).toHaveLength(left === null ? 1 : 0);
  });

  const firstMessage = `See\nthese\n\n${list("report.pdf")}`;
  // The whole first message with each run of line breaks turned into one space, as a title cut
  // from it would read.
  const cutTitle = "See these I am sharing these documents with you: - report.pdf";
  // A message with nothing but the list, which leaves no words of the person to make a title from.
  const onlyList = list("report.pdf");
  it.each<
    [
      string,
      { chat?: { title?: string; [member: string]: unknown }; payload?: object; thread?: object },
      chatTitle: string,
      threadTitle: string,
    ]
  >([
    ["loses the list", {}, "See these", "See these"],
    ["stays when the person renamed the chat", { chat: { title_renamed: true } }, cutTitle, cutTitle],
    ["stays when it was not cut from the message", { chat: { title: "Mine" } }, "Mine", cutTitle],
    ["stays when a coworker sent the message", { payload: { sender_session_id: "b" } }, cutTitle, cutTitle],
    ["stays on the thread of another lead", { thread: { lead_coworker_id: "other" } }, "See these", cutTitle],
    [
      "becomes the document's name when there is nothing else",
      { chat: { first_message: onlyList, title: onlyList.replace("\n", " ") }, payload: { text: onlyList } },
      "report.pdf",
      cutTitle,
    ],
  ])("a title %s", (_what, { chat, payload, thread }, chatTitle, threadTitle) => {
    const store = newStore();
    insertSession(store, "a");
    const message = { text: firstMessage, source: "prompt", attachments: named("report.pdf"), ...payload };
    // The message is not the session's first possible event, as `seq` is 4, so the step cannot
    // count on finding it at 1.
    insertEvent(store, "a", 4, "user_message", message);
    const titled = { ...owner, title: cutTitle };
    // The chat names its thread and its coworker. The thread's title follows only if the thread's
    // lead is that same coworker.
    const place = { session_ids: ["a"], thread_id: "thread", coworker_id: "lead" };
    // The case's own members come last and so replace the defaults, including the title and the
    // first message.
    insertRecord(store, "chats", "chat", { ...titled, ...place, first_message: firstMessage, ...chat });
    insertRecord(store, "threads", "thread", { ...titled, lead_coworker_id: "lead", ...thread });
    migrateHistory(store);
    // Ordered by collection, the chat comes before the thread, which is the order of the expected
    // rows.
    const records = "SELECT value_json ->> 'title' AS title, version FROM app_records ORDER BY collection";
    // A changed title must also raise the version from 1 to 2, and an unchanged one must leave it.
    // When a case gives no chat title, `before` falls back to `cutTitle`; with `Mine` it is
    // `Mine`, so version 1 is expected.
    const renamed = (title: string, before = cutTitle) => ({ title, version: title === before ? 1 : 2 });
    expect(store.prepare(records).all()).toEqual([renamed(chatTitle, chat?.title), renamed(threadTitle)]);
  });
});

import type { Database } from "better-sqlite3";

/** What AI apps ask of the person: permissions and questions. */
export function createOpenRequests(database: Database, now: () => number) {
  const sql = {
    insertPermission: database.prepare(
      "INSERT INTO permissions (request_id, session_id, requested_at, request_json) VALUES (?, ?, ?, ?)",
    ),
    decidePermission: database.prepare("UPDATE permissions SET decision = ? WHERE request_id = ?"),
    openPermissions: database.prepare<[string], { request_id: string }>(
      "SELECT request_id FROM permissions WHERE session_id = ? AND decision IS NULL",
    ),
    insertQuestion: database.prepare(
      "INSERT INTO questions (request_id, session_id, request_json) VALUES (?, ?, ?)",
    ),
    settleQuestion: database.prepare("UPDATE questions SET state = ?, answers_json = ? WHERE request_id = ?"),
    openQuestions: database.prepare<[string], { request_id: string }>(
      "SELECT request_id FROM questions WHERE session_id = ? AND state = 'pending'",
    ),
  };

  return {
    askPermission: (id: string, request_id: string, request: object) =>
      void sql.insertPermission.run(request_id, id, now(), JSON.stringify(request)),
    decidePermission: (request_id: string, decision: "allow" | "deny" | "expired") =>
      void sql.decidePermission.run(decision, request_id),
    openPermissions: (id: string) => sql.openPermissions.all(id).map(({ request_id }) => request_id),
    askQuestion: (id: string, request_id: string, request: object) =>
      void sql.insertQuestion.run(request_id, id, JSON.stringify(request)),
    settleQuestion: (
      request_id: string,
      state: "answered" | "expired" | "cancelled",
      answers: object | null,
    ) => void sql.settleQuestion.run(state, answers && JSON.stringify(answers), request_id),
    openQuestions: (id: string) => sql.openQuestions.all(id).map(({ request_id }) => request_id),
  };
}

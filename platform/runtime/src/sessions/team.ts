import { coworkerMessageText } from "@mivo/shared/runtime/protocol/coworker-message";
import type { MessageKind } from "@mivo/shared/runtime/protocol/events";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";

// What coworkers do with one another: they hand work to helpers, and write to their teammates.

const MAX_DEPTH = 3;

function statusOf({ sessions }: RuntimeContext, id: string): SessionStatus {
  return sessions.status(id) ?? refuse("session_not_found", "The session does not exist", { session_id: id });
}

/** Starts a session that works for another one, with no more freedom than that has. */
export async function startHelper(
  context: RuntimeContext,
  parent: string,
  { prompt, harness }: { readonly prompt: string; readonly harness?: string | undefined },
): Promise<{ readonly session_id: string; readonly harness: string }> {
  const { cwd, mode, group_id, depth, ...status } = statusOf(context, parent);
  if (depth >= MAX_DEPTH)
    refuse("session_limit_reached", "A helper's helper does its work itself", { limit: MAX_DEPTH });
  const started = await context.sessions.spawnHelper(parent, {
    ...{ cwd, mode, group_id, prompt },
    harness: harness ?? status.harness,
  });
  return { session_id: started.session_id, harness: started.harness };
}

interface Teammate {
  readonly session: string;
  readonly name: string;
}

/** The latest chats of the other coworkers who work in the same project, in a thread only those of the thread. */
const TEAMMATES = `
  SELECT chat.value_json ->> '$.active_session_id' AS session, coworker.value_json ->> '$.name' AS name
  FROM app_records own
  JOIN app_records chat ON chat.collection = 'chats'
    AND chat.value_json ->> '$.project_id' = own.value_json ->> '$.project_id'
    AND chat.value_json ->> '$.thread_id' IS own.value_json ->> '$.thread_id'
    AND chat.value_json ->> '$.coworker_id' <> own.value_json ->> '$.coworker_id'
    AND NOT chat.value_json ->> '$.archived'
  JOIN app_records coworker ON coworker.collection = 'coworkers'
    AND coworker.id = chat.value_json ->> '$.coworker_id' AND coworker.value_json IS NOT NULL
  WHERE own.collection = 'chats' AND EXISTS (SELECT 1 FROM json_each(own.value_json, '$.session_ids') WHERE value = ?)
  ORDER BY chat.id DESC`;

/** The session that a coworker writes to. */
export function recipientOf(context: RuntimeContext, from: string, to: string): string {
  const sender = statusOf(context, from);
  const isFamily = to === sender.parent_session_id || context.sessions.status(to)?.parent_session_id === from;
  if (isFamily) return to;
  const teammates = context.database.prepare<[string], Teammate>(TEAMMATES).all(from);
  const wanted = to.trim().toLowerCase();
  const found = teammates.find(({ session, name }) => session === to || name.toLowerCase() === wanted);
  const names = [...new Set(teammates.map(({ name }) => name))].join(", ");
  return (
    found?.session ??
    refuse("session_not_found", `There is no teammate ${to} in this project; there are: ${names || "none"}`)
  );
}

interface TeamMessage {
  readonly from: string;
  readonly to: string;
  readonly kind: MessageKind;
  readonly subject: string;
  readonly body: string;
}

/** Keeps a message between two sessions and gives it to the one that it is for; its id. */
export async function postMessage(context: RuntimeContext, message: TeamMessage): Promise<string> {
  const { database, sessions, now } = context;
  const { from, to, kind, subject, body } = message;
  const { group_id, harness } = statusOf(context, from);
  const uuid = newUuidV7(now());
  const message_id = `msg_${uuid}`;
  const seq = database
    .transaction((): number => {
      const next = database
        .prepare<[string], { seq: number }>(
          "UPDATE groups SET message_seq = message_seq + 1 WHERE id = ? RETURNING message_seq AS seq",
        )
        .get(group_id);
      if (!next) throw new Error(`Group ${group_id} does not exist`);
      database
        .prepare(
          `INSERT INTO messages (id, group_id, seq, at, from_session, from_harness, to_address, kind, subject, body_json)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(message_id, group_id, next.seq, now(), from, harness, to, kind, subject, JSON.stringify(body));
      return next.seq;
    })
    .immediate();
  await sessions.relay(to, {
    ...{ key: uuid, sender: from },
    text: coworkerMessageText({ ...message, message_id, harness }),
    announcement: { message_id, seq, from_session: from, from_harness: harness, kind, subject },
  });
  return message_id;
}

/** Tells each session what its helpers have found out. */
export function reportHelpers(context: RuntimeContext): void {
  const lastTurn = context.database.prepare<[string], { prompt: string; reply: string | null }>(
    "SELECT prompt, reply FROM session_turns WHERE session_id = ? ORDER BY turn DESC LIMIT 1",
  );
  context.notices.subscribe((notice) => {
    if (notice.type !== "event" || (notice.event.type !== "done" && notice.event.type !== "error")) return;
    const { session_id: from, event } = notice;
    const to = context.sessions.status(from)?.parent_session_id;
    const turn = lastTurn.get(from);
    if (!to || !turn) return;
    const failure = event.type === "error" ? `The helper could not finish: ${event.payload.message}` : null;
    const subject = turn.prompt.trim().split("\n", 1)[0]?.slice(0, 200) || "Your helper";
    const body = failure ?? turn.reply ?? "Done.";
    postMessage(context, { from, to, kind: "result", subject, body }).catch((error: unknown) =>
      context.log("warn", "A helper's result did not arrive", { session_id: from, error: String(error) }),
    );
  });
}

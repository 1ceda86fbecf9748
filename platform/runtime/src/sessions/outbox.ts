import { digestOf } from "@mivo/node/digest";
import type { DeliveryState, NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf, type MessageAuthor } from "@mivo/shared/runtime/protocol/message-author";
import type { Database } from "better-sqlite3";
import type { MessageFile } from "../attachments/attachments";

/** A message on its way to the AI app, with what a chat needs to know of it. */
export interface Outgoing {
  readonly key: string;
  readonly text: string;
  readonly personText: string | null;
  readonly author: MessageAuthor;
  /** The session's first message, handed over with its start. */
  readonly isFirst: boolean;
  readonly attachments: readonly MessageFile[];
  /** The session that sent it; the person's messages have none. */
  readonly sender?: string;
  /** It has work go on that was asked for in an earlier session, where the message itself stands. */
  readonly goesOn?: true;
}

export interface HeldMessage extends Outgoing {
  readonly accepted_at: number;
  readonly state: "held" | "stopped";
}

/** `turn`: the number of the one under way. */
export const deliveryEvent = (
  session_id: string,
  key: string,
  state: DeliveryState,
  at: number,
  turn?: number,
): NormalisedEvent => ({
  type: "message_delivery",
  payload: { session_id, key, state, at, ...(turn === undefined ? {} : { turn_seq: turn }) },
});

interface HeldRow {
  readonly key: string;
  readonly text: string;
  readonly state: "held" | "stopped";
  readonly accepted_at: number;
  readonly context_json: string;
  readonly attachments_json: string | null;
}

/** The messages that wait for their AI app, and the keys of all that a session ever got. */
export function createOutbox(database: Database, now: () => number) {
  const sql = {
    hold: database.prepare(
      `INSERT INTO outbox (session_id, key, ordinal, text, state, accepted_at, updated_at, context_json,
         attachments_json)
       VALUES (@id, @key, (SELECT coalesce(max(ordinal), 0) + 1 FROM outbox), @text, 'held', @at, @at, @context,
         @attachments)`,
    ),
    held: database.prepare<[string], HeldRow>(
      `SELECT key, text, state, accepted_at, context_json, attachments_json FROM outbox
       WHERE session_id = ? AND state IN ('held', 'stopped') ORDER BY ordinal`,
    ),
    setHeldState: database.prepare(
      "UPDATE outbox SET state = @to, updated_at = @at WHERE session_id = @id AND key = @key AND state IN ('held', 'stopped')",
    ),
    setAllHeld: database.prepare(
      "UPDATE outbox SET state = @to, updated_at = @at WHERE session_id = @id AND state = @from",
    ),
    takeHeld: database.prepare(
      `INSERT INTO outbox (session_id, key, ordinal, text, state, accepted_at, updated_at, context_json,
         attachments_json)
       SELECT @to, key, (SELECT max(ordinal) FROM outbox) + row_number() OVER (ORDER BY ordinal), text, 'held',
         accepted_at, @at, context_json, attachments_json
       FROM outbox WHERE session_id = @from AND state IN ('held', 'stopped')`,
    ),
    giveHeldAway: database.prepare(
      "UPDATE outbox SET state = 'transferred', updated_at = @at WHERE session_id = @from AND state IN ('held', 'stopped')",
    ),
    takeSendKeys: database.prepare(
      `INSERT INTO send_keys (session_id, kind, key, payload_hash, state)
       SELECT @to, kind, key, payload_hash, state FROM send_keys WHERE session_id = @from AND kind = 'send'
       ON CONFLICT DO NOTHING`,
    ),
    sendKey: database.prepare<[string, string], { payload_hash: string }>(
      "SELECT payload_hash FROM send_keys WHERE session_id = ? AND kind = 'send' AND key = ?",
    ),
    insertSendKey: database.prepare(
      "INSERT INTO send_keys (session_id, kind, key, payload_hash, state) VALUES (?, 'send', ?, ?, 'sent')",
    ),
  };

  const keepSendKey = (id: string, { key, text }: Outgoing) =>
    void sql.insertSendKey.run(id, key, digestOf(text));

  return {
    hold(id: string, message: Outgoing): void {
      const { key, text, personText, author, isFirst, attachments, sender, goesOn } = message;
      const context = JSON.stringify({ personText, author, isFirst, sender, goesOn });
      sql.hold.run({ id, key, text, at: now(), context, attachments: JSON.stringify(attachments) });
      keepSendKey(id, message);
    },
    held: (id: string): HeldMessage[] =>
      sql.held.all(id).map(({ context_json, attachments_json, ...row }) => ({
        ...row,
        // Those that an earlier version kept do not say it.
        author: authorOf(row),
        ...JSON.parse(context_json),
        attachments: JSON.parse(attachments_json ?? "[]"),
      })),
    /** False when the message does not wait any more. */
    release: (id: string, key: string, to: "sent" | "cancelled" | "uncertain") =>
      sql.setHeldState.run({ id, key, to, at: now() }).changes > 0,
    stopHeld: (id: string) => void sql.setAllHeld.run({ id, from: "held", to: "stopped", at: now() }),
    continueHeld: (id: string) => void sql.setAllHeld.run({ id, from: "stopped", to: "held", at: now() }),

    /** Moves what waits to another session, which also knows every message that this one ever got. */
    transfer(from: string, to: string): void {
      sql.takeHeld.run({ from, to, at: now() });
      sql.giveHeldAway.run({ from, at: now() });
      sql.takeSendKeys.run({ from, to });
    },

    keepSendKey,
    /** Whether a message with the key was accepted before: this very one, or another. */
    acceptedBefore(id: string, { key, text }: Pick<Outgoing, "key" | "text">): "same" | "other" | null {
      const known = sql.sendKey.get(id, key);
      if (!known) return null;
      return known.payload_hash === digestOf(text) ? "same" : "other";
    },
  };
}

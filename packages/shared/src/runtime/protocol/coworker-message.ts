import type { MessageKind } from "./events";
import { MessageIdSchema, SessionIdSchema } from "./ids";

/** How a message begins that another coworker sent: who did, from which session, and what it is for. */
export const COWORKER_MESSAGE_HEADER =
  /^\[mivo message (?<message>\S+) from (?<session>\S+) \([^\n)]*\), kind [a-z_]+\] /;

interface SentCoworkerMessage {
  readonly message_id: string;
  readonly from: string;
  readonly harness: string;
  readonly kind: MessageKind;
  readonly subject: string;
  readonly body: string;
}

/** The message as the other coworker's AI app reads it. */
export const coworkerMessageText = ({
  message_id,
  from,
  harness,
  kind,
  subject,
  body,
}: SentCoworkerMessage) =>
  `[mivo message ${message_id} from ${from} (${harness}), kind ${kind}] ${subject}\n\n${body}`;

export interface CoworkerMessage {
  /** Of the coworker who sent it. */
  readonly sessionId: string;
  readonly subject: string;
  readonly body: string;
  /** All but the header. */
  readonly raw: string;
}

/** Null for a message of the person, whatever they wrote. */
export function readCoworkerMessage(text: string): CoworkerMessage | null {
  const header = COWORKER_MESSAGE_HEADER.exec(text);
  const { message, session } = header?.groups ?? {};
  if (!header || !MessageIdSchema.safeParse(message).success) return null;
  const sender = SessionIdSchema.safeParse(session);
  if (!sender.success) return null;
  const raw = text.slice(header[0].length).replaceAll("\r\n", "\n");
  const [subject = "", ...rest] = raw.split("\n\n");
  return { sessionId: sender.data, subject, body: rest.join("\n\n"), raw };
}

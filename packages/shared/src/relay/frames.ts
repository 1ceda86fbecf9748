import { z } from "zod";
import { PHONE_CALLS_PATH } from "../phone/relayed";

// What the relay and a Runtime tell each other over the socket that the Runtime opens. Each frame is a JSON text. A
// call from elsewhere is a request to the Runtime's tools, or one of a phone that wants to talk, passed on piece by piece.

const HeadersSchema = z.record(z.string(), z.string());
const CallIdSchema = z.int().min(1);

export const RelayFrameSchema = z.discriminatedUnion("type", [
  /** The account is reached through this Runtime from now on. */
  z.object({ type: z.literal("ready"), user_id: z.string().min(1) }),
  z.object({
    type: z.literal("request"),
    id: CallIdSchema,
    method: z.enum(["GET", "POST", "DELETE"]),
    /** The Runtime's tools where it is left out. */
    path: z.literal(PHONE_CALLS_PATH).optional(),
    headers: HeadersSchema,
    body: z.string(),
  }),
  /** Whoever asked has gone. */
  z.object({ type: z.literal("abort"), id: CallIdSchema }),
]);
export type RelayFrame = z.infer<typeof RelayFrameSchema>;

export const RuntimeFrameSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("head"), id: CallIdSchema, status: z.int(), headers: HeadersSchema }),
  z.object({ type: z.literal("text"), id: CallIdSchema, text: z.string() }),
  /** An answer that broke off is no complete one. */
  z.object({ type: z.literal("end"), id: CallIdSchema, complete: z.boolean() }),
]);
export type RuntimeFrame = z.infer<typeof RuntimeFrameSchema>;

/** Why the relay closes a Runtime's socket for good. */
export const RELAY_CLOSE_CODES = {
  /** The Runtime is not signed in, or no longer. */
  login_required: 4401,
  /** Another computer of the account has taken its place. */
  replaced: 4409,
} as const;

const PASSED_HEADERS = ["accept", "content-type", "last-event-id", "mcp-protocol-version", "mcp-session-id"];

/** The headers that belong to a call or its answer, not to the connection that brought it. */
export const passedHeaders = (
  headers: Readonly<Record<string, string | readonly string[] | undefined>>,
): Record<string, string> =>
  Object.fromEntries(
    PASSED_HEADERS.flatMap((name) => {
      const value = headers[name];
      return typeof value === "string" ? [[name, value]] : [];
    }),
  );

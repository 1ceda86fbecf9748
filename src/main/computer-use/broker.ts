/*
 * Listens on a path and handles one exchange per connection: the secret, a line break, a JSON
 * request, a line break, then one JSON reply. The data listener checks the secret first, `answer`
 * parses the request and turns failures into replies, and `serve` picks the handler. `inFlight`
 * and `isTypingSecret` are shared by all connections and keep the typing of a password apart from
 * SDK requests. Stopping closes the server and destroys the open connections.
 */
import { createServer, type Socket } from "node:net";
import { secretsEqual } from "@mivo/node/secrets-equal";
import {
  CuaBrokerRequestSchema,
  type NativePrepareParams,
  NativePrepareParamsSchema,
  type NativePrepareResult,
  type TypeSecretResult,
  TypeSecretResultSchema,
} from "@mivo/shared/runtime/computer-use";
import { z } from "zod";
import { reportMainError } from "../process/errors";
import { isBrokenPipe } from "../process/runner";

type BrokerRequest = z.infer<typeof CuaBrokerRequestSchema>;

const SecretParamsSchema = z.strictObject({ text: z.string().min(1) });

const MAX_SECRET_CHARACTERS = 128;
/**
 * Counted in string length, not in bytes, over what follows the secret's line.
 */
const MAX_CHARACTERS = 32 * 1024 * 1024;

interface BrokerHandlers {
  readonly prepare: (params: NativePrepareParams, signal: AbortSignal) => Promise<NativePrepareResult>;
  readonly resetSessions: () => Promise<void>;
  readonly request: (method: string, params: unknown, channel: string) => Promise<unknown>;
  readonly typeSecret: (
    channel: string,
    text: string,
    isConnected: () => boolean,
  ) => Promise<TypeSecretResult>;
}

export interface CuaBroker {
  readonly path: string;
  readonly secret: string;
  stop(): Promise<void>;
}

const report = (error: unknown) => reportMainError(error, { site: "main.cua-broker" });

/** Serves the screen to whoever knows the secret, which only the Runtime is told. One request a connection. */
export async function startCuaBroker(
  path: string,
  secret: string,
  handlers: BrokerHandlers,
): Promise<CuaBroker> {
  const connections = new Set<Socket>();
  let inFlight = 0;
  let isTypingSecret = false;

  async function typeSecret(channel: string, params: unknown, connection: Socket): Promise<TypeSecretResult> {
    const { text } = SecretParamsSchema.parse(params);
    // There is no await between this check and setting the flag, so two requests cannot both get
    // past it. With one click in flight `inFlight` is 1, and the caller gets a result, not an
    // error.
    if (isTypingSecret || inFlight > 0) return "computer_use_unavailable";
    isTypingSecret = true;
    try {
      // Passed as a function, so that the handler can ask for the connection's present state at
      // any moment of the typing.
      const typed = await handlers.typeSecret(channel, text, () => !connection.destroyed);
      return TypeSecretResultSchema.parse(typed);
    } finally {
      // Runs also when the handler throws; left set, the flag would keep SDK requests busy for
      // good.
      isTypingSecret = false;
    }
  }

  async function serve({ method, channel, params }: BrokerRequest, connection: Socket): Promise<unknown> {
    // Nothing may take the focus from the field between two keys of a password.
    if (isTypingSecret && method !== "session/close" && method !== "session/type-secret") throw new Busy();
    if (method === "native/prepare") {
      const gone = new AbortController();
      // A caller who hangs up thereby aborts the preparation.
      connection.once("close", () => gone.abort());
      return handlers.prepare(NativePrepareParamsSchema.parse(params), gone.signal);
    }
    if (method === "native/reset") {
      await handlers.resetSessions();
      return {};
    }
    if (channel === undefined) throw new Error("The SDK request requires a channel");
    if (method === "session/type-secret") return typeSecret(channel, params, connection);
    // A `session/close` is counted here too, so typing cannot begin while one is running.
    inFlight++;
    try {
      return await handlers.request(method, params, channel);
    } finally {
      inFlight--;
    }
  }

  async function answer(line: string, connection: Socket): Promise<object> {
    // Stays undefined until the request is parsed, so malformed input is answered but not
    // reported.
    let method: BrokerRequest["method"] | undefined;
    try {
      const request = CuaBrokerRequestSchema.parse(JSON.parse(line));
      method = request.method;
      // Awaited here, so that a rejection lands in the catch below and the reply holds the value,
      // not a promise.
      return { result: await serve(request, connection) };
    } catch (error) {
      if (error instanceof Busy) return { error: "Computer-use bridge is busy" };
      // What was typed must reach no report, and an error may quote it.
      if (method !== undefined && method !== "session/type-secret") report(error);
      return { error: "Computer-use bridge request failed" };
    }
  }

  const server = createServer((connection) => {
    connections.add(connection);
    connection.on("close", () => connections.delete(connection));
    connection.on("error", (error) => {
      // The other side may go when it likes.
      if (!isBrokenPipe(error)) report(error);
      connection.destroy();
    });
    const refuse = () => {
      connection.off("data", read);
      connection.end("error\n", () => connection.destroy());
    };
    let parts: string[] = [];
    let length = 0;
    let isKnown = false;
    const read = async (chunk: string) => {
      parts.push(chunk);
      length += chunk.length;
      const hasLine = chunk.includes("\n");
      if (!isKnown) {
        // Exactly 128 characters without a line break still wait for more; 129 are refused.
        if (!hasLine) return length > MAX_SECRET_CHARACTERS && refuse();
        const text = parts.join("");
        const end = text.indexOf("\n");
        if (end > MAX_SECRET_CHARACTERS || !secretsEqual(text.slice(0, end), secret)) return refuse();
        isKnown = true;
        // What follows the first line break already belongs to the request. After a secret of 64
        // characters, 65 are taken off the length.
        parts = [text.slice(end + 1)];
        length -= end + 1;
      }
      if (length > MAX_CHARACTERS) return refuse();
      // If the secret and the beginning of the request share a chunk, its line break may be the
      // secret's own, so the kept parts are searched too.
      if (!hasLine || !parts.some((part) => part.includes("\n"))) return;
      connection.off("data", read);
      // Keeps the stream flowing without a listener: further input is discarded, but a hang-up is
      // still noticed, which `isConnected` and the abort signal depend on.
      connection.resume();
      // Only the first line is the request; anything behind it is dropped.
      const [line = ""] = parts.join("").split("\n", 1);
      const reply = await answer(line, connection);
      if (!connection.destroyed) connection.end(`${JSON.stringify(reply)}\n`);
    };
    connection.setEncoding("utf8").on("data", read);
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(path, () => {
      // Until the server listens, an error rejects the start. From here on it is only reported.
      server.off("error", reject).on("error", report);
      resolve();
    });
  });

  let stopping: Promise<void> | undefined;
  return {
    path,
    secret,
    stop() {
      stopping ??= new Promise((resolve) => {
        // This stops new connections at once, but calls back only when the open ones are gone,
        // which is why they are destroyed next.
        server.close(() => resolve());
        for (const connection of connections) connection.destroy();
      });
      return stopping;
    },
  };
}

/** Thrown while a password is being typed. */
class Busy extends Error {}

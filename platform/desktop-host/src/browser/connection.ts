import type { Readable, Writable } from "node:stream";
import type { Commands, Events } from "./protocol";

/** One conversation with Chromium: with the browser itself, or with a page or frame in it. */
export interface Session {
  readonly id: string | undefined;
  send<Name extends keyof Commands>(
    command: Name,
    ...params: Commands[Name]["paramsType"]
  ): Promise<Commands[Name]["returnType"]>;
  on<Name extends keyof Events>(event: Name, listener: (params: Events[Name][0]) => void): void;
}

export interface Connection {
  readonly browser: Session;
  session(id: string): Session;
  /** Forgets a session whose target is gone; what still waits for an answer fails. */
  drop(id: string): void;
}

/** Chromium is gone, or the page that a command was meant for. Nothing is left to do for it. */
export class TargetGoneError extends Error {
  override readonly name = "TargetGoneError";
}

const GONE =
  /no .* found|no target with given id|not found|could not find|not attached to an active page|target (?:closed|crashed)|invalid interceptionid/i;

/** For commands whose answer nobody waits for: a page that has gone is no fault, anything else is told. */
export function ignoreGone(error: unknown): void {
  if (!(error instanceof TargetGoneError)) console.error(error);
}

interface Answer {
  readonly id?: number;
  readonly sessionId?: string;
  readonly method?: keyof Events;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

interface Waiting {
  readonly sessionId: string | undefined;
  readonly command: string;
  readonly resolve: (result: never) => void;
  readonly reject: (error: Error) => void;
}

/** Speaks the DevTools protocol over a pair of pipes: JSON texts, each ended by a zero byte. */
export function connect(output: Writable, input: Readable): Connection {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Map<string, ((params: never) => void)[]>>();
  let lastId = 0;
  let open = true;

  const failAll = (belongs: (entry: Waiting) => boolean) => {
    for (const [id, entry] of waiting) {
      if (!belongs(entry)) continue;
      waiting.delete(id);
      entry.reject(new TargetGoneError(`${entry.command}: the target is gone`));
    }
  };

  const receive = (text: string) => {
    const message = JSON.parse(text) as Answer;
    if (message.id === undefined) {
      const heard = listeners.get(message.sessionId ?? "")?.get(message.method ?? "");
      for (const listener of heard ?? []) {
        try {
          listener(message.params as never);
        } catch (error) {
          // Thrown apart from here, so that it does not cost the messages behind this one.
          setImmediate(() => {
            throw error;
          });
        }
      }
      return;
    }
    const entry = waiting.get(message.id);
    waiting.delete(message.id);
    if (!message.error) entry?.resolve(message.result as never);
    else if (GONE.test(message.error.message))
      entry?.reject(new TargetGoneError(`${entry.command}: the target is gone`));
    else entry?.reject(new Error(`${entry.command}: ${message.error.message}`));
  };

  let parts: Buffer[] = [];
  input.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = Buffer.concat(parts).toString("utf8");
      parts = [];
      start = end + 1;
      receive(text);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
  const close = () => {
    open = false;
    failAll(() => true);
  };
  input.on("close", close).on("error", close);
  output.on("error", close);

  const session = (id: string | undefined): Session => ({
    id,
    send: (command, ...params) =>
      new Promise((resolve, reject) => {
        if (!open) return reject(new TargetGoneError(`${command}: the browser is gone`));
        lastId += 1;
        waiting.set(lastId, { sessionId: id, command, resolve, reject });
        output.write(
          `${JSON.stringify({ id: lastId, method: command, params: params[0] ?? {}, sessionId: id })}\0`,
        );
      }),
    on(event, listener) {
      const events = listeners.get(id ?? "") ?? new Map<string, ((params: never) => void)[]>();
      listeners.set(id ?? "", events);
      events.set(event, [...(events.get(event) ?? []), listener as (params: never) => void]);
    },
  });

  return {
    browser: session(undefined),
    session,
    drop(id) {
      listeners.delete(id);
      failAll((entry) => entry.sessionId === id);
    },
  };
}

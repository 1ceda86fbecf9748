/*
 * Sits between Node's HTTP server and the routes: readRequest wraps the incoming message for a
 * handler, and sendReply writes out the handler's answer. A handler can also throw a Refusal,
 * which carries a finished reply. The body is read from the stream only when asked for, and a
 * stream can be consumed only once, so a handler calls either body or json, and only one time.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { gunzipSync } from "node:zlib";

/** Larger than any minidump that a crash leaves. */
const BODY_LIMIT = 50 * 1024 * 1024;

export interface ServiceRequest {
  readonly method: string;
  readonly url: URL;
  readonly headers: IncomingMessage["headers"];
  /** The whole body, unpacked. */
  body(): Promise<Buffer>;
  json(): Promise<unknown>;
}

export interface ServiceReply {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** Bytes and texts are sent as they are, everything else as JSON. */
  readonly body?: unknown;
}

export interface Route {
  readonly method: "GET" | "POST" | "DELETE";
  readonly path: string | RegExp;
  handle(request: ServiceRequest): Promise<ServiceReply> | ServiceReply;
}

/** A refusal that a handler answers with. */
export class Refusal extends Error {
  readonly reply: ServiceReply;

  constructor(status: number, error: string, headers?: ServiceReply["headers"], details?: object) {
    super(error);
    this.reply = { status, body: { error, ...details }, ...(headers && { headers }) };
  }
}

export function readRequest(request: IncomingMessage, origin: string): ServiceRequest {
  const body = async () => {
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of request as AsyncIterable<Buffer>) {
      size += chunk.length;
      // Checked while reading, so a body over the limit is refused before the rest of it is held
      // in memory.
      if (size > BODY_LIMIT) throw new Refusal(413, "invalid_request");
      chunks.push(chunk);
    }
    const bytes = Buffer.concat(chunks);
    return request.headers["content-encoding"] === "gzip" ? gunzipSync(bytes) : bytes;
  };
  return {
    method: request.method ?? "GET",
    url: new URL(request.url ?? "/", origin),
    headers: request.headers,
    body,
    async json() {
      const text = (await body()).toString("utf8");
      try {
        return JSON.parse(text);
      } catch {
        throw new Refusal(400, "invalid_request");
      }
    },
  };
}

export function sendReply(
  response: ServerResponse,
  { status = 200, headers, body }: ServiceReply,
  bytesPerSecond = Number.POSITIVE_INFINITY,
): void {
  const raw = typeof body === "string" || body instanceof Uint8Array;
  // The reply's own headers come last, so a handler can replace these defaults by using the same
  // lower-case names.
  response.writeHead(status, {
    "content-type": raw ? "text/plain; charset=utf-8" : "application/json",
    "cache-control": "no-store",
    ...headers,
  });
  // sendSlowly waits 50 ms after each step, which makes twenty a second: 100,000 bytes per second
  // gives steps of 5,000. Without a limit the step is infinite, so the body goes out in one piece.
  // Texts and JSON are not slowed down.
  const step = Math.ceil(bytesPerSecond / 20);
  if (body instanceof Uint8Array && body.length > step) void sendSlowly(response, body, step);
  else response.end(raw ? body : JSON.stringify(body ?? {}));
}

async function sendSlowly(response: ServerResponse, body: Uint8Array, step: number): Promise<void> {
  // Stops early once the response is destroyed, as when the client hangs up.
  for (let at = 0; at < body.length && !response.destroyed; at += step) {
    response.write(body.subarray(at, at + step));
    await sleep(50);
  }
  response.end();
}

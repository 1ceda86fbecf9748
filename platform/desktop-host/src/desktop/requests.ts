import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import type { HostRequest, HostResponse, RequestEvents } from "../../../../src/main/host";
import { createEmitter } from "../events";

/** A GET request that stops at every redirect until it is told to follow. */
export function createRequest(url: string): HostRequest {
  const events = createEmitter<RequestEvents>();
  const headers = new Headers();
  const abort = new AbortController();
  let next = url;
  let isWaiting = false;

  const close = () => events.emit("close");
  const fetchNext = async () => {
    const init: RequestInit = { headers, redirect: "manual", credentials: "omit", signal: abort.signal };
    const response = await fetch(next, init);
    const location = response.headers.get("location");
    if (response.status >= 300 && response.status < 400 && location) {
      await response.body?.cancel();
      next = new URL(location, next).href;
      isWaiting = true;
      events.emit("redirect", response.status, next);
      return;
    }
    const body = response.body ? Readable.fromWeb(response.body as ReadableStream) : Readable.from([]);
    body.once("close", close);
    const { status: statusCode } = response;
    const reply = Object.assign(body, { statusCode, headers: Object.fromEntries(response.headers) });
    events.emit("response", reply as HostResponse);
  };
  const send = () => {
    fetchNext().catch((error) => {
      if (!abort.signal.aborted) events.emit("error", error);
      close();
    });
  };

  return {
    on: events.on,
    setHeader: (name, value) => headers.set(name, value),
    send,
    followRedirect() {
      if (!isWaiting) return;
      isWaiting = false;
      send();
    },
    abort() {
      abort.abort();
      if (!isWaiting) return;
      isWaiting = false;
      close();
    },
  };
}

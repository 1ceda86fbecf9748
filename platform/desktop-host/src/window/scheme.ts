import type { HostScheme } from "../../../../src/main/host";
import { type Session, TargetGoneError } from "../browser/connection";
import type { PausedRequest } from "../browser/protocol";
import type { Addresses } from "./addresses";

export interface Scheme extends HostScheme {
  /** Ends of the host names under which Chromium knows the schemes' pages. */
  hosts(): readonly string[];
  /** The requests that must be paused so that they can be answered. */
  patterns(): readonly { readonly urlPattern: string }[];
  /** Answers a paused request with what the scheme's handler gives; false when it is not ours. */
  answer(session: Session, paused: PausedRequest): boolean;
}

/** Describe a transfer that is over: the handler's body is read whole and handed on as it is. */
const TRANSFER_HEADERS = new Set(["content-encoding", "content-length", "transfer-encoding"]);

export function createScheme(schemes: Set<string>, addresses: Addresses, isReady: () => boolean): Scheme {
  const handlers = new Map<string, Parameters<HostScheme["handle"]>[1]>();

  const respond = async (session: Session, { requestId, request }: PausedRequest, url: string) => {
    const { protocol, pathname } = new URL(url);
    // Chromium looks for an icon that no page has named.
    const isWanted = pathname !== "/favicon.ico";
    const handler = isWanted ? handlers.get(protocol.slice(0, -1)) : undefined;
    if (!handler) return session.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
    const body = request.postDataEntries?.map(({ bytes }) => Buffer.from(bytes ?? "", "base64")) ?? [];
    const response = await handler(
      new Request(url, {
        method: request.method,
        headers: request.headers,
        ...(body.length > 0 ? { body: Buffer.concat(body) } : {}),
      }),
    );
    return session.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: response.status,
      ...(response.statusText ? { responsePhrase: response.statusText } : {}),
      responseHeaders: [...response.headers]
        .filter(([name]) => !TRANSFER_HEADERS.has(name))
        .map(([name, value]) => ({ name, value })),
      body: Buffer.from(await response.arrayBuffer()).toString("base64"),
    });
  };

  return {
    registerPrivileged(added) {
      if (isReady()) throw new Error("Schemes are registered before the host is ready");
      for (const { scheme } of added) schemes.add(scheme);
    },
    hosts: () => [...schemes].map((scheme) => `.${scheme}`),
    patterns: () => [...schemes].map((scheme) => ({ urlPattern: `https://*.${scheme}/*` })),
    handle: (scheme, handler) => void handlers.set(scheme, handler),
    answer(session, paused) {
      const url = addresses.fromBrowser(paused.request.url);
      if (url === paused.request.url) return false;
      respond(session, paused, url).catch((error) => {
        if (error instanceof TargetGoneError) return;
        console.error(`The handler of ${url} failed:`, error);
        session
          .send("Fetch.failRequest", { requestId: paused.requestId, errorReason: "Failed" })
          .catch(() => {});
      });
      return true;
    },
  };
}

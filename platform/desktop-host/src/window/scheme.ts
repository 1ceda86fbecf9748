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

/** The scripts and stylesheets of a document that lie beside it. */
const NAMED_FILES = /<(?:script|link)\s[^>]*?(?:src|href)="(\/[^/"][^"]*)"/g;

type Handler = Parameters<HostScheme["handle"]>[1];
type Answer = Awaited<ReturnType<typeof answerOf>>;

async function answerOf(response: Response) {
  return {
    responseCode: response.status,
    ...(response.statusText ? { responsePhrase: response.statusText } : {}),
    responseHeaders: [...response.headers]
      .filter(([name]) => !TRANSFER_HEADERS.has(name))
      .map(([name, value]) => ({ name, value })),
    body: Buffer.from(await response.arrayBuffer()).toString("base64"),
  };
}

export function createScheme(schemes: Set<string>, addresses: Addresses, isReady: () => boolean): Scheme {
  const handlers = new Map<string, Handler>();

  /** The answers for the files of the latest document, begun while Chromium still makes ready for its page. */
  let ahead = new Map<string, Promise<Answer>>();
  /** What Chromium has asked for once; most often it has that still when a page is loaded again. */
  const asked = new Set<string>();

  const answerAhead = (handler: Handler, documentUrl: string, body: string) => {
    const named = Buffer.from(body, "base64").toString("utf8").matchAll(NAMED_FILES);
    ahead = new Map();
    for (const [, path = ""] of named) {
      const { href } = new URL(path, documentUrl);
      if (asked.has(href)) continue;
      const answer = handler(new Request(href)).then(answerOf);
      // Whoever asks for the file hears of it.
      answer.catch(() => {});
      ahead.set(href, answer);
    }
  };

  const respond = async (
    session: Session,
    { requestId, request, resourceType }: PausedRequest,
    url: string,
  ) => {
    const { protocol, pathname } = new URL(url);
    // Chromium looks for an icon that no page has named, and tells the page's console when it gets none.
    if (pathname === "/favicon.ico")
      return session.send("Fetch.fulfillRequest", { requestId, responseCode: 204 });
    const handler = handlers.get(protocol.slice(0, -1));
    if (!handler) return session.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
    const body = request.postDataEntries?.map(({ bytes }) => Buffer.from(bytes ?? "", "base64")) ?? [];
    const begun = request.method === "GET" ? ahead.get(url) : undefined;
    ahead.delete(url);
    asked.add(url);
    const answer = await (begun ??
      handler(
        new Request(url, {
          method: request.method,
          headers: request.headers,
          ...(body.length > 0 ? { body: Buffer.concat(body) } : {}),
        }),
      ).then(answerOf));
    const taken = session.send("Fetch.fulfillRequest", { requestId, ...answer });
    if (resourceType === "Document") answerAhead(handler, url, answer.body);
    return taken;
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

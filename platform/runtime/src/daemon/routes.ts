import type { IncomingMessage, ServerResponse } from "node:http";
import { secretsEqual } from "@mivo/node/secrets-equal";
import { renderSignInCallbackPage, SIGN_IN_CALLBACK_CSP } from "@mivo/shared/account/callback-page";
import { PHONE_CALLS_PATH } from "@mivo/shared/phone/relayed";
import { MAX_EDIT_BASE64 } from "@mivo/shared/runtime/views";
import { textLocaleFor } from "../account/person-side";
import { SCREEN_PATH, serveScreen } from "../computer-use/screen-server";
import { DOOR_PATH } from "../connectors/door";
import { SIGNED_IN_PATH } from "../connectors/sign-ins";
import type { RuntimeContext } from "../context";
import type { createPhoneCalls } from "../phone-calls/phone-calls";
import type { RelayLink } from "../relay/link";
import {
  bearerToken,
  crossOriginHeaders,
  isFromHere,
  isSentHere,
  pathOf,
  preflightHeaders,
  type Tokens,
} from "../runtime/access";
import { isViewFilePath, VIEWS_PATH, type Views } from "../views/views";
import { answerHook, GATE_PATH } from "./call-gate";
import type { createDesktopServices } from "./desktop-services";
import type { McpServer } from "./mcp-server";

const MAX_MESSAGE_BYTES = 64 * 1024;
/** A tool call may hold a whole file. */
const MAX_CALL_BYTES = 64 * 1024 * 1024;
/** The longest text that can be saved in a view, as Base64, and what goes with it. */
const MAX_VIEWS_BYTES = MAX_EDIT_BASE64 + MAX_MESSAGE_BYTES;

interface RouteParts {
  readonly context: RuntimeContext;
  readonly tokens: Tokens;
  /** With this one can see how the daemon does and end it, and nothing else. */
  readonly watchKey: string;
  readonly views: Views;
  readonly mcp: McpServer;
  readonly phoneCalls: ReturnType<typeof createPhoneCalls>;
  readonly relay: RelayLink;
  readonly desktop: ReturnType<typeof createDesktopServices>;
  readonly origin: () => string;
  /** What the daemon tells of itself, with the proof that it is who it says where it is challenged for that. */
  readonly health: (challenge: string | null) => object;
  readonly stop: () => Promise<void>;
}

/** Answers all that is asked of the daemon over HTTP, once it is clear who asks. */
export function createRoutes(parts: RouteParts) {
  const { context, tokens, watchKey, views, mcp, phoneCalls, relay, desktop, origin, health, stop } = parts;

  /** The page that a person's browser ends at after a connector's sign-in. */
  async function showSignedIn(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = new URL(request.url ?? "", origin()).searchParams;
    const { result, app } = await context.connectors.signedIn(answer);
    const link = app ? `${app}://return?to=connector` : null;
    response.writeHead(200, {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      "content-security-policy": SIGN_IN_CALLBACK_CSP,
    });
    response.end(renderSignInCallbackPage(result, textLocaleFor(context.desktop.systemLocale), link));
  }

  async function answerGate(
    token: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const session = tokens.sessionAtGate(token);
    if (session === null) return end(response, 401);
    end(response, 200, await answerHook(context, session, await readJson(request, MAX_CALL_BYTES)));
  }

  /** What whoever watches over the daemon asks of it; false for all else. */
  async function answerWatcher(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const { method } = request;
    const pathname = pathOf(request);
    if (pathname === "/health" && method === "GET") {
      end(response, 200, health(new URL(request.url ?? "", origin()).searchParams.get("challenge")));
    } else if (pathname === "/relay") {
      end(response, 200, { state: method === "POST" ? await relay.renew() : relay.state() });
    } else if (pathname === "/daemon/stop" && method === "POST") {
      end(response, 204);
      await stop();
    } else return false;
    return true;
  }

  async function answerApplication(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method } = request;
    const pathname = pathOf(request);
    if (pathname === PHONE_CALLS_PATH)
      return phoneCalls.handle(method === "POST" ? await readJson(request) : undefined, response);
    if (method !== "POST") return end(response, 404);
    if (pathname !== VIEWS_PATH) return end(response, desktop.handle(pathname, await readJson(request)));
    const { status, body, headers = {} } = await views.control(await readJson(request, MAX_VIEWS_BYTES));
    for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
    end(response, status, body);
  }

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { method } = request;
    const pathname = pathOf(request);
    if (method === "GET" && isViewFilePath(pathname) && isSentHere(request)) {
      // The address itself is the key. The page of a view has no origin that could be compared.
      const destination = String(request.headers["sec-fetch-dest"]);
      if (!(await views.serve(pathname, destination, response))) end(response, 404);
      return;
    }
    if (!isFromHere(request)) return end(response, 403);
    for (const [name, value] of Object.entries(crossOriginHeaders(request))) response.setHeader(name, value);
    if (method === "OPTIONS") {
      response.writeHead(204, preflightHeaders(request)).end();
      return;
    }
    // A browser has no token; what it brings names a sign-in that was begun here.
    if (pathname === SIGNED_IN_PATH && method === "GET") return showSignedIn(request, response);
    if (pathname.startsWith(GATE_PATH) && method === "POST")
      return answerGate(pathname.slice(GATE_PATH.length), request, response);
    if (pathname.startsWith(DOOR_PATH) && method === "POST")
      return context.connectors.serveDoor(
        pathname.slice(DOOR_PATH.length),
        request,
        response,
        context.sessions,
      );

    const key = bearerToken(request);
    const caller = tokens.callerOf(key);
    const isWatcher = caller?.session === null || secretsEqual(key, watchKey);
    if (isWatcher && (await answerWatcher(request, response))) return;
    if (!caller) return end(response, 401);
    if (pathname === "/mcp") return mcp.handle(request, response, caller);
    if (caller.session === null) return answerApplication(request, response);
    if (pathname === SCREEN_PATH) return serveScreen(context, caller.session, request, response);
    end(response, 403);
  };
}

function end(response: ServerResponse, status: number, body?: object): void {
  response.writeHead(status, body ? { "content-type": "application/json" } : {});
  response.end(body && JSON.stringify(body));
}

/** Nothing for what is too long or no JSON. */
async function readJson(request: IncomingMessage, maxBytes = MAX_MESSAGE_BYTES): Promise<unknown> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    // The rest is read all the same: the client may use the connection again.
    if (bytes <= maxBytes) chunks.push(chunk);
  }
  if (bytes > maxBytes) return undefined;
  try {
    return JSON.parse(Buffer.concat(chunks).toString("utf8"));
  } catch {
    return undefined;
  }
}

import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { digestOf } from "@mivo/node/digest";
import { PhoneCallRequestSchema } from "@mivo/shared/phone/protocol";
import { PHONE_CALLS_PATH, type RelayedPhoneRequest } from "@mivo/shared/phone/relayed";
import { RuntimePresenceSchema } from "@mivo/shared/relay/presence";
import type { Authorize } from "./authorize";
import { Refusal, type Route, readRequest, type ServiceRequest } from "./http";
import { createRuntimeLinks } from "./runtime-links";
import type { State } from "./state";
import { startTurnServer, type TurnServer } from "./turn-server";

const PresentSchema = RuntimePresenceSchema.omit({ last_seen_at: true });

export interface Relay {
  readonly routes: readonly Route[];
  /** Answers a call to a person's Runtime from elsewhere; false for any other request. */
  handle(request: IncomingMessage, response: ServerResponse): Promise<boolean>;
  /** Takes a Runtime's own connection. */
  upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void;
  close(): void;
}

/** Which computer's Runtime stands for an account, and the way to it. */
export function createRelay(origin: string, state: State, authorize: Authorize): Relay {
  const { runtimes } = state;
  const links = createRuntimeLinks();
  /** The one that signed in last. */
  const holderOf = (userId: string) =>
    Object.entries(runtimes).findLast(([, runtime]) => runtime.userId === userId);

  const findCaller = ({ headers }: Pick<ServiceRequest, "headers">) => {
    const digest = digestOf(headers.authorization?.replace(/^Bearer /, "") ?? "");
    const runtime = runtimes[digest];
    if (!runtime) throw new Refusal(401, "unauthorized");
    return { digest, ...runtime };
  };

  const noteSeen = (digest: string) => {
    const runtime = runtimes[digest];
    if (!runtime) return;
    runtimes[digest] = {
      ...runtime,
      presence: { ...runtime.presence, last_seen_at: new Date().toISOString() },
    };
    state.save();
  };

  let turnServer: Promise<TurnServer> | undefined;
  /** A call that starts is lent a way for its sound. */
  async function withWay(given: unknown): Promise<RelayedPhoneRequest> {
    const { data: request } = PhoneCallRequestSchema.safeParse(given);
    if (!request) throw new Refusal(400, "invalid_request");
    if (request.type !== "start") return { request };
    turnServer ??= startTurnServer();
    const server = await turnServer.catch((error) => {
      turnServer = undefined;
      console.error(error);
      throw new Refusal(503, "unavailable");
    });
    return { request, way: server.iceServers() };
  }

  const routes: readonly Route[] = [
    {
      method: "GET",
      path: "/relay/runtime",
      async handle(request) {
        const { id } = await authorize(request);
        const [digest = ""] = holderOf(id) ?? [];
        if (links.has(digest)) noteSeen(digest);
        return { body: { runtime: runtimes[digest]?.presence ?? null } };
      },
    },
    {
      method: "POST",
      path: "/relay/runtime",
      async handle(request) {
        const { id: userId } = await authorize(request);
        const { data } = PresentSchema.safeParse(await request.json());
        if (!data) throw new Refusal(400, "invalid_request");
        for (const [digest, { presence, ...earlier }] of Object.entries(runtimes)) {
          if (earlier.userId !== userId) continue;
          links.end(digest, "replaced");
          if (presence.runtime_id === data.runtime_id) delete runtimes[digest];
        }
        const token = randomBytes(32).toString("base64url");
        const presence = { ...data, last_seen_at: new Date().toISOString() };
        runtimes[digestOf(token)] = { userId, presence };
        state.save();
        return { body: { token } };
      },
    },
    {
      method: "GET",
      path: "/relay/runtime/self",
      handle(request) {
        const { digest, userId } = findCaller(request);
        return { body: { replaced: holderOf(userId)?.[0] !== digest } };
      },
    },
    {
      method: "DELETE",
      path: "/relay/runtime/self",
      handle(request) {
        const { digest } = findCaller(request);
        delete runtimes[digest];
        links.end(digest, "login_required");
        state.save();
        return {};
      },
    },
  ];

  return {
    routes,
    async handle(request, response) {
      const { pathname } = new URL(request.url ?? "/", origin);
      if (pathname !== "/mcp" && pathname !== PHONE_CALLS_PATH) return false;
      const asked = readRequest(request, origin);
      const { id } = await authorize(asked);
      const [digest = ""] = holderOf(id) ?? [];
      if (!links.has(digest)) throw new Refusal(503, "runtime_unreachable");
      if (pathname === PHONE_CALLS_PATH) {
        const body = request.method === "POST" ? JSON.stringify(await withWay(await asked.json())) : "";
        links.pass(digest, request, body, response, PHONE_CALLS_PATH);
      } else links.pass(digest, request, (await asked.body()).toString("utf8"), response);
      return true;
    },
    upgrade(request, connection, head) {
      links.accept(request, connection, head, () => {
        try {
          const { digest, userId } = findCaller(request);
          if (holderOf(userId)?.[0] !== digest) return "replaced";
          noteSeen(digest);
          return { digest, userId, onEnd: () => noteSeen(digest) };
        } catch {
          return "login_required";
        }
      });
    },
    close() {
      links.close();
      void turnServer?.then((server) => server.close());
    },
  };
}

/*
 * Binds one HTTP server to the loopback address, builds the services around the resulting origin
 * and shares out requests among them. The port is bound first, because the origin that sign-in and
 * the relay are given is known only then; requests arriving in between wait on a promise. Each
 * request passes a host check, a URL check and a lookup for a planned fault, then is offered to
 * sign-in, to the relay and last to the route table. Whatever is thrown on the way is turned into
 * a reply in one place.
 */
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { accountRoutes } from "./account";
import { createAuthorize } from "./authorize";
import { drawAvatar } from "./avatar";
import { createControl } from "./control";
import { Refusal, type Route, readRequest, type ServiceReply, sendReply } from "./http";
import { connectorRoutes } from "./marketplace/connectors";
import { createMarketplace } from "./marketplace/marketplace";
import { createRelay } from "./relay";
import { createReportIntake } from "./reports";
import { createSignIn } from "./sign-in";
import { speechModelRoutes } from "./speech-models";
import { openState } from "./state";
import { createUpdateFeed } from "./updates";

interface ServicesOptions {
  /** Any free port without one. */
  readonly port?: number;
  /** Keeps people signed in over a restart, and what was received readable. */
  readonly folder?: string;
  /** Packages of Mivo that were made on this computer, to be given out as updates. */
  readonly releases?: string;
  /** The API address that applications name when they ask for tokens; the services' own without one. */
  readonly apiOrigin?: string;
  /** Shows the code of an e-mail to whoever tries Mivo. */
  readonly sendMail?: (email: string, code: string) => void;
}

const printMail = (email: string, code: string) =>
  console.log(`E-mail to ${email}: your Mivo code is ${code}`);

/** Mivo's online services, all at one loopback address. */
export async function startServices({
  port = 0,
  folder,
  releases,
  apiOrigin,
  sendMail = printMail,
}: ServicesOptions = {}) {
  // Whoever asks while the services are still getting ready is answered then.
  let serve: (listener: RequestListener) => void = () => {};
  // The promise calls its function at once, so `serve` is already the resolver by the time the
  // server exists.
  const ready = new Promise<RequestListener>((resolve) => (serve = resolve));
  const server = createServer(async (request, response) => (await ready)(request, response));
  // A taken port rejects here, before any state is opened, so a process that loses the port can
  // simply try again later. Port 0 lets the system choose, which is why the real port is read back
  // afterwards.
  await new Promise<void>((done, fail) => server.once("error", fail).listen(port, "127.0.0.1", done));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const state = openState(folder);
  const reports = createReportIntake(folder);
  const updates = createUpdateFeed(releases);
  const control = createControl(state, reports.received);
  const signIn = await createSignIn({
    origin,
    apiOrigin: apiOrigin ?? origin,
    state,
    // A function rather than a number, so the setting is asked for again whenever a token needs
    // its lifetime.
    accessTokenSeconds: () => control.settings().access_token_seconds,
  });

  const authorize = createAuthorize(state, signIn.ownerOf);
  const marketplace = createMarketplace({ folder, authorize });

  const relay = createRelay(origin, state, authorize);

  // The first entry that fits wins, so order matters if two patterns overlap.
  const routes: readonly Route[] = [
    ...accountRoutes({ state, authorize, sendMail }),
    ...marketplace.routes,
    ...connectorRoutes(authorize),
    ...relay.routes,
    ...reports.routes,
    ...updates.routes,
    ...speechModelRoutes(),
    ...control.routes,
    { method: "GET", path: "/health", handle: () => ({ body: { ok: true } }) },
    { method: "GET", path: "/version.json", handle: () => ({ body: control.settings().version_json }) },
    {
      method: "GET",
      path: /^\/avatars\/[\da-f]+\.png$/,
      // For `/avatars/0a1b.png` the two offsets cut out `0a1b`.
      handle: ({ url }) => ({
        body: drawAvatar(url.pathname.slice("/avatars/".length, -".png".length)),
        headers: { "content-type": "image/png" },
      }),
    },
  ];

  const reply = async (request: IncomingMessage): Promise<ServiceReply> => {
    const { pathname } = new URL(request.url ?? "/", origin);
    // Method and path must both fit, so a known path with another method gives the same 404 as an
    // unknown path.
    const route = routes.find(
      ({ method, path }) =>
        method === request.method && (typeof path === "string" ? path === pathname : path.test(pathname)),
    );
    if (!route) throw new Refusal(404, "unknown");
    return route.handle(readRequest(request, origin));
  };

  const { port: ownPort } = new URL(origin);
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    // A web page's own name can be made to point at this computer.
    if (![`127.0.0.1:${ownPort}`, `localhost:${ownPort}`].includes(request.headers.host ?? ""))
      throw new Refusal(403, "forbidden");
    // A target such as `//` has no host and cannot be parsed. Refusing it here keeps the later
    // `new URL` calls from throwing.
    if (!URL.canParse(request.url ?? "", origin)) throw new Refusal(400, "invalid_request");
    const fault = await control.faultFor(new URL(request.url ?? "/", origin).pathname);
    // `handle` resolves to true once it has taken the request, so each later candidate is asked
    // only if the earlier ones declined.
    if (fault) sendReply(response, fault);
    else if (!(await signIn.handle(request, response)) && !(await relay.handle(request, response)))
      sendReply(response, await reply(request), control.settings().bytes_per_second ?? undefined);
  };

  // This releases the waiting requests, so it has to come after everything that `answer` uses.
  serve((request, response) => {
    answer(request, response).catch((error) => {
      if (!(error instanceof Refusal)) console.error(error);
      // Once headers are out the status cannot change; breaking the connection is the remaining
      // way to show failure.
      if (response.headersSent) response.destroy();
      else
        sendReply(
          response,
          error instanceof Refusal ? error.reply : { status: 500, body: { error: "unknown" } },
        );
    });
  });

  server.on("upgrade", relay.upgrade);

  return {
    /** The one address of all services. */
    origin,
    received: reports.received,
    publish: updates.publish,
    fail: control.fail,
    changeUser: control.changeUser,
    set: control.set,
    withdrawListing: marketplace.withdraw,
    close: () =>
      new Promise<void>((done) => {
        // Closing completes only when the connections have ended. `closeAllConnections` leaves
        // upgraded sockets alone, so the relay has its own call.
        server.close(() => done());
        relay.close();
        server.closeAllConnections();
      }),
  };
}

export type Services = Awaited<ReturnType<typeof startServices>>;

import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import { VIEWS_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import type { SocketFrame } from "@mivo/shared/runtime/protocol/socket-frames";
import { isConnection } from "../../device/connection";
import { findChat } from "../../stores/records";
import { createViewsApi, type SendViewsRequest, type ViewsApi } from "./api";
import { disposeViewsClient, getViewsClient, viewsAvailable } from "./client-store";
import { type ChatViewsController, createChatViewsController } from "./controller";
import { viewOwnerOfChat } from "./reference";
import { resolveViewRoot } from "./root";

/** Replaces the page's controller by one over this API. */
export function setViewsClient(api: ViewsApi | null): void {
  void disposeViewsClient(api && createChatViewsController(api));
}

/** The views of one connected page: there as soon as the Runtime is known to serve them, and following its connection. */
export function createViewsClient(getConnection: () => Connection | null, send?: SendViewsRequest) {
  let own: ChatViewsController | null = null;
  let isOnline = true;
  let isStopped = false;
  setViewsClient(null);

  /** The controller, unless another one has taken its place. */
  const current = () => (own !== null && getViewsClient() === own ? own : null);
  const isReachable = () => isOnline && !isStopped && current() !== null;

  const ask: SendViewsRequest = async (body, signal) => {
    const connection = getConnection();
    if (!isReachable() || (!send && !connection)) return new Response(null, { status: 503 });
    if (send || !connection) return (send as SendViewsRequest)(body, signal);
    return fetch(new URL("/views", connection.url), {
      method: "POST",
      headers: { authorization: `Bearer ${connection.token}`, "content-type": "application/json" },
      body: JSON.stringify(body),
      credentials: "omit",
      redirect: "error",
      ...(signal && { signal }),
    });
  };

  return {
    available: viewsAvailable,
    compatible(appApi: number) {
      if (isStopped || own || appApi < VIEWS_APP_API) return;
      const api = createViewsApi(
        ask,
        async (reference) => {
          const root = isReachable() ? await resolveViewRoot(reference) : null;
          // Without a connection nobody knows whether there is a folder.
          if (root === null && !isReachable()) throw new TypeError("The Runtime cannot be reached");
          return root;
        },
        { edit: true },
      );
      setViewsClient(api);
      own = getViewsClient();
    },
    event({ session_id, event }: SocketFrame<"event">) {
      if (event.type !== "file_change") return;
      const scope = viewOwnerOfChat(findChat(session_id));
      if (scope) current()?.fileChanged(scope, event.payload.path);
    },
    reconnect(result: ConnectionResult) {
      const controller = current();
      if (!controller) return;
      isOnline = isConnection(result);
      controller.suspend();
      if (isOnline) controller.revalidate();
    },
    suspend() {
      isOnline = false;
      current()?.suspend();
    },
    stop() {
      if (current()) setViewsClient(null);
      isOnline = false;
      isStopped = true;
    },
  };
}

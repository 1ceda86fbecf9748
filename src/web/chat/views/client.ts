import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { isOfflineError } from "@mivo/shared/runtime/calling/call-failure";
import { VIEWS_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import type { SocketFrame } from "@mivo/shared/runtime/protocol/socket-frames";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { isConnection } from "../../device/connection";
import { currentRuntime, onRuntimeChange } from "../../stores/current-runtime";
import { findChat } from "../../stores/records";
import { createViewsApi, type SendViewsRequest, type ViewsApi } from "./api";
import { disposeViewsClient, getViewsClient, viewsAvailable } from "./client-store";
import { type ChatViewsController, createChatViewsController } from "./controller";
import { folderOfViews, type ViewReference, viewOwnerOfChat } from "./reference";
import { resolveViewRoots, type ViewRoot } from "./root";

/** A new connection has its tools a moment later. */
const TOOLS_WAIT_MS = 10_000;

/** Waits for another caller than the one that failed. */
async function nextRuntime(failed: RuntimeCaller | null): Promise<RuntimeCaller | null> {
  const next = await waitUntil({
    decide() {
      const runtime = currentRuntime();
      return runtime && runtime !== failed ? runtime : undefined;
    },
    sources: [onRuntimeChange],
    otherwise: null,
    ms: TOOLS_WAIT_MS,
  });
  return next ?? currentRuntime();
}

/** Replaces the page's controller by one over this API. */
function setViewsClient(api: ViewsApi | null): void {
  void disposeViewsClient(api && createChatViewsController(api));
}

/** The views of one connected page: there as soon as the Runtime is known to serve them, and following its connection. */
export function createViewsClient(getConnection: () => Connection | null, send?: SendViewsRequest) {
  let own: ChatViewsController | null = null;
  let isOnline = true;
  /** Where the Runtime was that serves the views. */
  let url: string | null = null;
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

  /** An outage says nothing about the folders, so they are looked for again with the next connection's tools. */
  async function rootsOf(reference: ViewReference): Promise<readonly ViewRoot[]> {
    let failed: RuntimeCaller | null = null;
    for (;;) {
      const runtime: RuntimeCaller | null = isReachable() ? await nextRuntime(failed) : null;
      if (!runtime || !isReachable()) throw new TypeError("The Runtime cannot be reached");
      try {
        return await resolveViewRoots(reference);
      } catch (error) {
        if (failed || !isOfflineError(error)) throw error;
        failed = runtime;
      }
    }
  }

  return {
    available: viewsAvailable,
    compatible(appApi: number) {
      if (isStopped || own || appApi < VIEWS_APP_API) return;
      const api = createViewsApi(ask, rootsOf, { edit: true });
      setViewsClient(api);
      own = getViewsClient();
      url = getConnection()?.url ?? null;
    },
    event({ session_id, event }: SocketFrame<"event">) {
      if (event.type !== "file_change") return;
      const scope = viewOwnerOfChat(findChat(session_id));
      if (scope) current()?.fileChanged({ ...scope, folder: folderOfViews(session_id) }, event.payload.path);
    },
    reconnect(result: ConnectionResult) {
      const controller = current();
      if (!controller) return;
      const next = isConnection(result) ? result.url : null;
      // The page is also told of a connection that it has never lost.
      if (next !== url) controller.suspend();
      url = next;
      isOnline = next !== null;
      if (isOnline) controller.reconnected();
    },
    suspend() {
      isOnline = false;
      url = null;
      current()?.suspend();
    },
    stop() {
      if (current()) setViewsClient(null);
      isOnline = false;
      isStopped = true;
    },
  };
}

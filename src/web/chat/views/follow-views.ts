import type { Connection } from "@mivo/shared/bridge/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { VIEWS_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import { guardLazyImport } from "../../device/app-updated";
import { isConnection } from "../../device/connection";
import type { ViewsFollower } from "../../sync/session-controller";

/** The client of the page's views, which the first screen does not wait for: it is loaded once a Runtime serves them. */
export function followViews(connection: () => Connection | null): ViewsFollower {
  let client: ViewsFollower | null = null;
  let isLoading = false;
  let isOnline = true;
  let isStopped = false;

  async function load(appApi: number): Promise<void> {
    isLoading = true;
    const { createViewsClient } = await guardLazyImport(() => import("./client"));
    if (isStopped) return;
    client = createViewsClient(connection);
    client.compatible(appApi);
    if (!isOnline) client.suspend();
  }

  return {
    available: () => client?.available() ?? false,
    compatible(appApi) {
      if (client) client.compatible(appApi);
      else if (!isLoading && appApi >= VIEWS_APP_API)
        load(appApi).catch((error: unknown) => {
          isLoading = false;
          reportHandledError(error, { site: "chat.views.client" });
        });
    },
    event: (frame) => client?.event(frame),
    reconnect(result) {
      isOnline = isConnection(result);
      client?.reconnect(result);
    },
    suspend() {
      isOnline = false;
      client?.suspend();
    },
    stop() {
      isStopped = true;
      client?.stop();
    },
  };
}

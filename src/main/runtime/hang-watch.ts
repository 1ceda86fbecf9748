import { reportMainError, reportTo } from "../process/errors";
import { type Fetch, isRuntimeAnswering } from "./health";
import type { ConnectionView } from "./lifecycle";

const LOOK_EVERY_MS = 10_000;
const SITE = "main.runtime.open";

/**
 * Notices a Runtime that still runs but answers nobody any more: its sockets stay open, so nothing else would tell. To
 * connect anew ends it if it goes on like that, and starts another one, which carries out what was waiting.
 */
export function watchForHang(
  { current, reconnect }: ConnectionView,
  fetch: Fetch,
  isQuitting: () => boolean,
): void {
  const look = async () => {
    if (isQuitting()) return;
    const connection = await current();
    if ("error" in connection || (await isRuntimeAnswering(connection, fetch)) || isQuitting()) return;
    reportMainError(new Error("The Runtime does not answer"), { site: SITE });
    await reconnect();
  };
  const lookLater = () => {
    setTimeout(() => void look().catch(reportTo(SITE)).finally(lookLater), LOOK_EVERY_MS).unref();
  };
  lookLater();
}

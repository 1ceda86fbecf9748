import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import type { EventSocketClient, ToolsChannel } from "./event-socket";

export type ConnectionScope = ReturnType<typeof createConnectionScope>;

/** What ends together with a load: its signal, and its waits for the event socket. */
export function createConnectionScope() {
  let current = new AbortController();
  const attached = new WeakMap<RuntimeCaller, Promise<boolean>>();
  return {
    /** Ends the current scope and begins the next. */
    begin(): AbortSignal {
      current.abort();
      current = new AbortController();
      return current.signal;
    },
    cancel: () => current.abort(),
    signal: () => current.signal,
    /** Ties the tools to the socket, once. */
    attach(socket: Pick<EventSocketClient, "attach">, tools: RuntimeCaller, channel: ToolsChannel): void {
      if (!attached.has(tools))
        attached.set(
          tools,
          socket.attach(channel).then(() => true),
        );
    },
    /** Waits until the socket is ready for these tools; false when the signal aborts first. */
    async ready(tools: RuntimeCaller, signal: AbortSignal): Promise<boolean> {
      return (await untilAborted(attached.get(tools) ?? Promise.resolve(true), signal)) === true;
    },
  };
}

/*
 * Sends one request through a local socket and returns the result in the JSON reply, or throws
 * what went wrong. The reply has no end mark of its own: it is whole when the connection closes.
 */
import { connect } from "node:net";
import type { CuaBrokerRequestSchema } from "@mivo/shared/runtime/computer-use";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { z } from "zod";

const ReplySchema = z.union([z.object({ result: z.unknown() }), z.object({ error: z.string() })]);

/** Asks the application's main process, which has the screen. A connection serves one request. */
export async function askBroker(
  { path, secret }: PrivateEndpointAddress,
  request: z.infer<typeof CuaBrokerRequestSchema>,
  signal?: AbortSignal,
): Promise<unknown> {
  // A signal that has already fired sends no further event, so the listener below would miss it.
  signal?.throwIfAborted();
  const text = await new Promise<string>((resolve, reject) => {
    const socket = connect(path);
    const parts: string[] = [];
    // Destroying with an error emits "error" before "close", so the promise is rejected and the
    // later resolve has no effect.
    const stop = () => socket.destroy(new Error("The request was given up"));
    signal?.addEventListener("abort", stop, { once: true });
    socket.setEncoding("utf8");
    socket.on("error", reject);
    socket.on("data", (part: string) => parts.push(part));
    socket.on("close", () => {
      signal?.removeEventListener("abort", stop);
      resolve(parts.join(""));
    });
    socket.write(`${secret}\n${JSON.stringify(request)}\n`);
  });
  // Text that does not begin with a brace, such as the empty one of a connection closed without a
  // reply, becomes null and fits neither shape.
  const reply = ReplySchema.safeParse(text.startsWith("{") ? JSON.parse(text) : null).data;
  if (!reply) throw new Error("The application refuses to share the screen");
  if ("error" in reply) throw new Error(reply.error);
  return reply.result;
}

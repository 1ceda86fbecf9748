import { connect } from "node:net";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { parseJson } from "@mivo/shared/values/json";

/** A connection to the application, which holds the calls. */
export interface DesktopLine {
  send(message: object): void;
  close(): void;
}

/** Each side writes JSON texts, one a line; the first one proves who asks. */
export function openDesktopLine(
  { path, secret }: PrivateEndpointAddress,
  first: object,
  onLine: (message: unknown) => void,
  onEnd: () => void,
): DesktopLine {
  const socket = connect(path).setEncoding("utf8");
  const send = (message: object) => void socket.write(`${JSON.stringify(message)}\n`);
  let rest = "";
  socket.on("data", (text: string) => {
    const lines = (rest + text).split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines) onLine(parseJson(line));
  });
  // The close that follows tells the same.
  socket.on("error", () => {});
  socket.on("close", onEnd);
  send({ ...first, secret });
  return { send, close: () => socket.destroy() };
}

/** The first thing that the application answers; undefined where it says nothing. */
export const askDesktop = (desktop: PrivateEndpointAddress, question: object): Promise<unknown> =>
  new Promise((resolve) => {
    const line = openDesktopLine(
      desktop,
      question,
      (answer) => {
        resolve(answer);
        line.close();
      },
      () => resolve(undefined),
    );
  });

import { connect } from "node:net";
import { createInterface } from "node:readline";
import type { ControlCommand, ControlCommands, ControlReply, ControlRequest } from "./control-protocol";

export interface ControlClient {
  send<Name extends ControlCommand>(
    command: Name,
    ...params: undefined extends ControlCommands[Name]["params"] ? [] : [ControlCommands[Name]["params"]]
  ): Promise<ControlCommands[Name]["result"]>;
  close(): void;
}

/** Speaks to a running host. */
export async function connectControl(path: string): Promise<ControlClient> {
  const waiting = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>();
  let lastId = 0;
  const socket = connect(path);
  await new Promise<void>((resolve, reject) => {
    socket.once("connect", resolve).once("error", reject);
  });
  createInterface(socket).on("line", (line) => {
    const reply = JSON.parse(line) as ControlReply;
    const request = waiting.get(reply.id);
    waiting.delete(reply.id);
    if (reply.ok) request?.resolve(reply.result as never);
    else request?.reject(new Error(reply.error));
  });
  socket
    .on("error", () => {})
    .on("close", () => {
      for (const { reject } of waiting.values()) reject(new Error("The desktop host has ended"));
      waiting.clear();
    });
  return {
    send: (command, ...params) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { resolve, reject });
        const request: ControlRequest = { id: lastId, command, params: params[0] };
        socket.write(`${JSON.stringify(request)}\n`);
      }),
    close: () => void socket.end(),
  };
}

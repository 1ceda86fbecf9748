import { connect } from "node:net";
import { readLines } from "@mivo/node/read-lines";
import type {
  ControlCommand,
  ControlCommands,
  ControlReply,
  ControlRequest,
  HostState,
} from "./control/control-protocol";

export interface ControlClient {
  send<Name extends ControlCommand>(
    command: Name,
    ...params: Parameters<ControlCommands[Name]>
  ): Promise<ReturnType<ControlCommands[Name]>>;
  /** Waits, without asking again and again, until the host's state is as wanted. */
  until(isWanted: (state: HostState) => boolean, limitMs?: number): Promise<HostState>;
  close(): void;
}

/** Speaks to a running host. */
export async function connectControl(path: string): Promise<ControlClient> {
  const requests = new Map<number, { answer: (result: never) => void; fail: (error: Error) => void }>();
  let lastId = 0;
  const socket = connect(path);
  await new Promise<void>((resolve, reject) => {
    socket.once("connect", resolve).once("error", reject);
  });
  readLines(socket, (line) => {
    const reply = JSON.parse(line) as ControlReply;
    const request = requests.get(reply.id);
    if (reply.ok) request?.answer(reply.result as never);
    else request?.fail(new Error(reply.error));
  });
  const hasEnded = () => new Error("The desktop host has ended");
  socket
    .on("error", () => {})
    .on("close", () => {
      for (const { fail } of requests.values()) fail(hasEnded());
    });

  /** `onAnswer` says whether it waits for more answers. */
  const ask = <Result>(
    command: ControlRequest["command"],
    params: unknown,
    onAnswer: (result: Result) => boolean,
  ): Promise<Result> =>
    new Promise((resolve, reject) => {
      if (socket.destroyed) throw hasEnded();
      lastId += 1;
      const id = lastId;
      const answer = (result: Result) => {
        if (onAnswer(result)) return;
        requests.delete(id);
        resolve(result);
      };
      const fail = (error: Error) => {
        requests.delete(id);
        reject(error);
      };
      requests.set(id, { answer, fail });
      const request: ControlRequest = { id, command, params };
      socket.write(`${JSON.stringify(request)}\n`);
    });

  return {
    send: (command, ...params) => ask(command, params[0], () => false),
    async until(isWanted, limitMs = 90_000) {
      let last: HostState | undefined;
      let timer: ReturnType<typeof setTimeout> | undefined;
      const tooLate = new Promise<never>((_, reject) => {
        timer = setTimeout(() => {
          reject(
            new Error(`The host's state did not become as wanted. It is ${JSON.stringify(last, null, 2)}`),
          );
        }, limitMs);
      });
      const wanted = ask<HostState>("watch", undefined, (state) => {
        last = state;
        return !isWanted(state);
      });
      try {
        return await Promise.race([wanted, tooLate]);
      } finally {
        clearTimeout(timer);
      }
    },
    close: () => void socket.end(),
  };
}

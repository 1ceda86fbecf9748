import { unlinkSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { readLines } from "@mivo/node/read-lines";
import type { Desk } from "../desktop/desk";
import { StartError } from "../start-error";
import type { ControlCommand, ControlCommands, ControlReply, ControlRequest } from "./control-protocol";

export type ControlHandlers = {
  readonly [Name in ControlCommand]: (
    ...params: Parameters<ControlCommands[Name]>
  ) => ReturnType<ControlCommands[Name]> | Promise<ReturnType<ControlCommands[Name]>>;
};

export interface ControlServer {
  close(): void;
}

/** Serves newline-separated JSON requests on a socket that only this person can open. */
export async function serveControl(
  path: string,
  handlers: ControlHandlers,
  desk: Desk,
): Promise<ControlServer> {
  const sockets = new Set<Socket>();

  const serve = async (socket: Socket, line: string) => {
    const reply = (message: ControlReply) => {
      if (socket.writable) socket.write(`${JSON.stringify(message)}\n`);
    };
    let id = 0;
    try {
      const request = JSON.parse(line) as ControlRequest;
      id = request.id;
      const command = request.command === "watch" ? "state" : request.command;
      if (!Object.hasOwn(handlers, command)) throw new Error(`Unknown command ${command}`);
      const answer = async () => {
        const result = await (handlers[command] as (params: unknown) => unknown)(request.params);
        reply({ id, ok: true, result: result ?? null });
      };
      if (request.command === "watch") socket.once("close", desk.onChange(answer));
      await answer();
    } catch (error) {
      reply({ id, ok: false, error: error instanceof Error ? error.message : String(error) });
    }
  };

  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket)).on("error", () => {});
    readLines(socket, (line) => void serve(socket, line));
  });
  await listenForOwner(server, path);
  return {
    close() {
      server.close();
      for (const socket of sockets) socket.end();
    },
  };
}

async function listenForOwner(server: Server, path: string): Promise<void> {
  try {
    await listen(server, path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== "EADDRINUSE") throw new StartError(`The control socket ${path} cannot be opened (${code}).`);
    if (await isServed(path)) throw new StartError(`Another program uses the control socket ${path}.`);
    // Left behind by a host that was killed.
    unlinkSync(path);
    await listen(server, path);
  }
}

function listen(server: Server, path: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const mask = process.umask(0o077);
    server.once("error", reject).listen(path, () => {
      server.off("error", reject);
      resolve();
    });
    process.umask(mask);
  });
}

function isServed(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.destroy();
      resolve(true);
    }).on("error", () => resolve(false));
  });
}

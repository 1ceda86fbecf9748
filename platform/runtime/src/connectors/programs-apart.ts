import { createHmac } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import type { ConnectorServer } from "../harness/agent";
import { type Child, startChild } from "../harness/child";
import { within } from "../harness/fence";
import { CONNECTOR_PROGRAM } from "../harness/gate-programs";
import { placeFile } from "../harness/place-file";
import { newToken } from "../runtime/access";

/** The addresses under which AI apps reach connectors that run apart from them, with a token of its own for each behind it. */
export const PROGRAMS_PATH = "/connectors/";

/** In what the programs of a session run. */
interface Surroundings {
  readonly cwd: string;
  /** The words of the fence that the AI app stands behind, too. */
  readonly fence: readonly string[];
  readonly env: Readonly<Record<string, string>>;
}

interface ProgramStart {
  readonly path: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env: Record<string, string>;
}

/**
 * Connectors that are programs have their keys in their environment, which whoever shares a fence with them can read: the
 * coworker's commands. So each runs behind a fence of its own, and the AI app starts a program without keys that passes on
 * what the two say. It may do so as often as it likes, since some apps give each of their helpers a connector of its own.
 */
export function createProgramsApart(directory: string, origin: () => string) {
  const key = newToken();
  /** By session, and there by token. */
  const starts = new Map<string, ReadonlyMap<string, ProgramStart>>();
  /** With the session of each. */
  const running = new Map<Child, string>();

  async function end(meant: (session: string) => boolean): Promise<void> {
    const ending = [...running].flatMap(([child, session]) => (meant(session) ? [child] : []));
    for (const child of ending) void child.kill();
    await Promise.all(ending.map(({ ended }) => ended));
  }

  return {
    /** What the AI app of a session is given in place of its connectors. */
    keepApart(
      session: string,
      servers: readonly ConnectorServer[],
      { cwd, fence, env }: Surroundings,
    ): readonly ConnectorServer[] {
      // Without a fence everything can be read.
      if (fence.length === 0) return servers;
      const own = new Map<string, ProgramStart>();
      starts.set(session, own);
      const program = placeFile(join(directory, "hooks"), "connector.mjs", CONNECTOR_PROGRAM);
      return servers.map((server) => {
        const { id, way } = server;
        if (way.type !== "stdio") return server;
        // The same at each start: an app that got ready for the session has it already.
        const token = createHmac("sha256", key).update(`${session} ${id}`).digest("hex");
        const command = within(fence, { path: way.command, args: way.args });
        own.set(token, { ...command, cwd, env: { ...env, ...way.env } });
        const RUNTIME_CONNECTOR = `${origin()}${PROGRAMS_PATH}${session}/${token}`;
        return {
          ...server,
          way: { type: "stdio", command: process.execPath, args: [program], env: { RUNTIME_CONNECTOR } },
        };
      });
    },

    /** The AI app of a session has ended. */
    forgetApart(session: string): void {
      starts.delete(session);
      void end((owner) => owner === session);
    },

    /** Runs a connector for as long as the AI app is connected. */
    serveApart(path: string, request: IncomingMessage, response: ServerResponse): void {
      const [session = "", token = ""] = path.split("/");
      const start = starts.get(session)?.get(token);
      if (!start) {
        response.writeHead(404).end();
        return;
      }
      response.writeHead(200).flushHeaders();
      const child = startChild(start.path, start.args, start);
      running.set(child, session);
      void child.ended.then(() => running.delete(child));
      request.on("error", () => {}).pipe(child.process.stdin);
      child.process.stdout.pipe(response);
      child.process.once("close", () => response.end());
      response.once("close", () => void child.kill());
    },

    stopApart: () => end(() => true),
  };
}
export type ProgramsApart = ReturnType<typeof createProgramsApart>;

import { Readable, Writable } from "node:stream";
import {
  type ClientContext,
  client,
  ndJsonStream,
  PROTOCOL_VERSION,
  type SessionInfo,
} from "@agentclientprotocol/sdk";
import { RUNTIME_VERSION } from "../version";
import { type Child, startChild } from "./child";

export interface LaunchCommand {
  readonly path: string;
  readonly args: readonly string[];
  readonly env: Record<string, string>;
}

export const streamOf = ({ process }: Child) =>
  ndJsonStream(
    Writable.toWeb(process.stdin) as WritableStream<Uint8Array>,
    Readable.toWeb(process.stdout) as ReadableStream<Uint8Array>,
  );

/** Introduces the Runtime to an AI app, which answers with what it can do. */
export const introduce = (agent: ClientContext) =>
  agent.request("initialize", {
    protocolVersion: PROTOCOL_VERSION,
    clientInfo: { name: "mivo", title: "Mivo", version: RUNTIME_VERSION },
    // The app reads, writes and runs by itself; only its questions come here.
    clientCapabilities: { elicitation: { form: {} } },
  });

const LIST_TIMEOUT_MS = 20_000;
const MAX_LISTED = 1000;

/** The conversations that an app has kept from any of its uses; none when it lists none. */
export async function listConversations(
  { path, args, env }: LaunchCommand,
  cwd: string,
): Promise<readonly SessionInfo[]> {
  const child = startChild(path, args, { cwd, env });
  const timer = setTimeout(() => void child.kill(), LIST_TIMEOUT_MS);
  const listed: SessionInfo[] = [];
  try {
    await client({ name: "mivo" }).connectWith(streamOf(child), async (agent) => {
      const { agentCapabilities } = await introduce(agent);
      if (!agentCapabilities?.sessionCapabilities?.list) return;
      let cursor: string | null | undefined;
      do {
        const page = await agent.request("session/list", cursor ? { cursor } : {});
        listed.push(...page.sessions);
        cursor = page.nextCursor;
      } while (cursor && listed.length < MAX_LISTED);
    });
  } catch {
    // What came until then is still worth showing.
  } finally {
    clearTimeout(timer);
    await child.kill();
  }
  return listed;
}

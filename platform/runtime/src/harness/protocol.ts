import { Readable, Writable } from "node:stream";
import {
  type ClientContext,
  client,
  ndJsonStream,
  PROTOCOL_VERSION,
  RequestError,
  type SessionInfo,
} from "@agentclientprotocol/sdk";
import { RUNTIME_VERSION } from "../version";
import { type Child, startChild, yieldToOthers } from "./child";
import { AUTH_REQUIRED } from "./failure";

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

/** Introduces the Runtime to an AI app, which answers with what it can do. `_meta`: what only this app knows. */
export const introduce = (agent: ClientContext, _meta?: Readonly<Record<string, unknown>>) =>
  agent.request("initialize", {
    protocolVersion: PROTOCOL_VERSION,
    clientInfo: { name: "mivo", title: "Mivo", version: RUNTIME_VERSION },
    // The app reads, writes and runs by itself; only its questions come here, and its notices apart from its answers.
    clientCapabilities: { elicitation: { form: {} }, session: { notices: {}, compaction: {} }, _meta },
  });

const LIST_TIMEOUT_MS = 20_000;
const MAX_LISTED = 1000;

/** Lets an app answer one question and ends it; rejects when it did not answer in time, or before the signal. */
async function askOnce<Answer>(
  { path, args, env }: LaunchCommand,
  cwd: string,
  timeoutMs: number,
  question: (agent: ClientContext) => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  signal?.throwIfAborted();
  const child = startChild(path, args, { cwd, env });
  yieldToOthers(child);
  const end = () => void child.kill();
  const timer = setTimeout(end, timeoutMs);
  signal?.addEventListener("abort", end, { once: true });
  try {
    return await client({ name: "mivo" }).connectWith(streamOf(child), question);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", end);
    await child.kill();
  }
}

/**
 * Whether an app lets the person begin a conversation, which it does not before they signed in. A text tells why it can't work
 * at all, such as a version that is too old; null: it did not say.
 */
export async function letsIn(
  launch: LaunchCommand,
  cwd: string,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<boolean | string | null> {
  const begin = async (agent: ClientContext) => {
    const { agentCapabilities } = await introduce(agent);
    const { sessionId } = await agent.request("session/new", { cwd, mcpServers: [] });
    // It is no work of the person's that could be gone on with.
    if (agentCapabilities?.sessionCapabilities?.delete) await agent.request("session/delete", { sessionId });
  };
  try {
    await askOnce(launch, cwd, timeoutMs, begin, signal);
    return true;
  } catch (error) {
    if (!(error instanceof RequestError)) return null;
    return error.code === AUTH_REQUIRED ? false : error.message;
  }
}

/** The conversations that an app has kept from any of its uses; none when it lists none. */
export async function listConversations(launch: LaunchCommand, cwd: string): Promise<readonly SessionInfo[]> {
  const listed: SessionInfo[] = [];
  try {
    await askOnce(launch, cwd, LIST_TIMEOUT_MS, async (agent) => {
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
  }
  return listed;
}

import {
  type AgentCapabilities,
  type ClientContext,
  client,
  type McpServer,
  type NewSessionRequest,
  type PromptRequest,
  type SessionUpdate,
} from "@agentclientprotocol/sdk";
import { cutSessionTitle } from "@mivo/shared/runtime/protocol/ids";
import { z } from "zod";
import {
  type Agent,
  AgentError,
  type AgentListener,
  type AgentStart,
  type ConnectorServer,
  type PermissionDecision,
  TOOL_SERVER,
  type TurnEnd,
  type TurnUsage,
} from "./agent";
import type { AiApp } from "./apps";
import { type Child, startChild } from "./child";
import { readFailure } from "./failure";
import { introduce, type LaunchCommand, streamOf } from "./protocol";
import { readForm } from "./questions";
import { createSettings, type ReportedSettings } from "./settings";
import { createToolCalls } from "./tool-calls";

const START_TIMEOUT_MS = 60_000;
/** How long a stopped turn may take to end before its process is ended instead. */
const STOP_TIMEOUT_MS = 5000;

/** Starts an AI app for one session; rejects with an `AgentError`. */
export async function openAgent(
  app: AiApp,
  { path, args, env }: LaunchCommand,
  start: AgentStart,
  listener: AgentListener,
  signal?: AbortSignal,
): Promise<Agent> {
  const child = startChild(path, args, { cwd: start.cwd, env });
  const timeout = AbortSignal.timeout(START_TIMEOUT_MS);
  const stop = signal ? AbortSignal.any([signal, timeout]) : timeout;
  const stopped = new Promise<never>((_, reject) => {
    const give = () =>
      reject(new Error(timeout.aborted ? "The AI app did not answer" : "The start was stopped"));
    if (stop.aborted) give();
    else stop.addEventListener("abort", give, { once: true });
  });
  try {
    return await Promise.race([converse(app, child, start, listener), stopped]);
  } catch (error) {
    await child.kill();
    throw error instanceof AgentError ? error : new AgentError(readFailure(error));
  }
}

async function converse(
  app: AiApp,
  child: Child,
  start: AgentStart,
  listener: AgentListener,
): Promise<Agent> {
  let isStopping = false;
  /** An app repeats the conversation that it loads; the chat has all of that already. */
  let isLoading = true;
  const calls = createToolCalls(app.tools, (event) => listener.event(event));

  const connection = client({ name: "mivo" })
    .onNotification("session/update", ({ params: { update } }) => {
      if (isLoading) return;
      if (update.sessionUpdate === "config_option_update") settings.changed(update.configOptions);
      else if (update.sessionUpdate === "tool_call" || update.sessionUpdate === "tool_call_update") {
        calls.report(update);
      } else tell(update, listener);
    })
    .onRequest("session/request_permission", async ({ params: { toolCall, options } }) => {
      const decision = await listener.permission(calls.question(toolCall));
      const option = ANSWERS[decision]
        .map((kind) => options.find((candidate) => candidate.kind === kind))
        .find((found) => found !== undefined);
      return {
        outcome: option ? { outcome: "selected", optionId: option.optionId } : { outcome: "cancelled" },
      };
    })
    .onRequest("elicitation/create", async ({ params }) => {
      const form = readForm(params);
      return form ? form.reply(await listener.question(form.questions)) : { action: "decline" };
    })
    .connect(streamOf(child));
  const { agent } = connection;

  /** What the process said last, once it has ended; it tells more than a closed connection. */
  const lastWords = child.ended.then((code) => {
    connection.close();
    listener.exited();
    return child.errorOutput() || `The AI app ended${code === null ? "" : ` with code ${code}`}`;
  });
  const orLastWords = async <Answer>(answer: Promise<Answer>): Promise<Answer> => {
    try {
      return await answer;
    } catch (error) {
      throw connection.signal.aborted ? new Error(await lastWords) : error;
    }
  };

  const opened = await orLastWords(openConversation(agent, start));
  const { conversation: sessionId, startedFresh, unsupportedConnectors } = opened;
  isLoading = false;
  const settings = createSettings(app, agent, sessionId, opened.settings);
  await settings.chooseMode(start.mode);
  if (start.model !== null) await settings.chooseModel(start.model);
  if (start.effort !== null) await settings.chooseEffort(start.effort);

  let stopTimer: NodeJS.Timeout | undefined;
  async function prompt(parts: readonly string[]): Promise<TurnEnd> {
    try {
      const request: PromptRequest = { sessionId, prompt: parts.map((text) => ({ type: "text", text })) };
      const { stopReason, ...more } = await agent.request("session/prompt", request);
      const used = UsageSchema.safeParse(more).data?.usage;
      if (used) listener.turnUsage(used);
      if (stopReason === "refusal") return { type: "refused" };
      return { type: isStopping || stopReason === "cancelled" ? "stopped" : "done" };
    } catch (error) {
      if (isStopping) return { type: "stopped" };
      if (connection.signal.aborted) return { type: "failed", message: await lastWords, code: "crashed" };
      return readFailure(error);
    }
  }

  return {
    conversation: sessionId,
    startedFresh,
    unsupportedConnectors,
    get model() {
      return settings.model();
    },
    get models() {
      return settings.models();
    },
    async send({ context, text }) {
      isStopping = false;
      const end = await prompt(context === null ? [text] : [context, text]);
      clearTimeout(stopTimer);
      calls.endAll();
      return end;
    },
    interrupt() {
      if (isStopping) return;
      isStopping = true;
      agent.notify("session/cancel", { sessionId }).catch(() => {});
      stopTimer = setTimeout(() => void child.kill(), STOP_TIMEOUT_MS);
    },
    setMode: (mode) => settings.chooseMode(mode).catch(failAsAgent),
    setModel: (model) => settings.chooseModel(model).catch(failAsAgent),
    async close() {
      clearTimeout(stopTimer);
      await child.kill();
    },
  };
}

function failAsAgent(error: unknown): never {
  throw new AgentError(readFailure(error));
}

const TokensSchema = z.int().min(0).nullish();

/** A part of the protocol that is not settled yet; apps that know it send it all the same. */
const UsageSchema = z.object({
  usage: z
    .object({
      inputTokens: TokensSchema,
      outputTokens: TokensSchema,
      cachedReadTokens: TokensSchema,
      cachedWriteTokens: TokensSchema,
    })
    .transform(
      (used): TurnUsage => ({
        input_tokens: used.inputTokens ?? 0,
        output_tokens: used.outputTokens ?? 0,
        cache_read_input_tokens: used.cachedReadTokens ?? 0,
        cache_creation_input_tokens: used.cachedWriteTokens ?? 0,
      }),
    ),
});

interface OpenedConversation {
  readonly conversation: string;
  readonly startedFresh: string | null;
  readonly unsupportedConnectors: readonly string[];
  readonly settings: ReportedSettings;
}

async function openConversation(agent: ClientContext, start: AgentStart): Promise<OpenedConversation> {
  const { agentCapabilities = {} } = await introduce(agent);
  const where = sessionPlace(start, agentCapabilities);
  const unsupportedConnectors = start.connectors
    .filter((server) => !canReach(agentCapabilities, server))
    .map(({ id }) => id);
  let startedFresh: string | null = null;
  if (start.conversation !== null) {
    try {
      return {
        conversation: start.conversation,
        startedFresh: null,
        unsupportedConnectors,
        settings: await goOn(agent, agentCapabilities, { ...where, sessionId: start.conversation }),
      };
    } catch (error) {
      const failure = readFailure(error);
      if (failure.type !== "failed") throw new AgentError(failure);
      startedFresh = failure.message;
    }
  }
  const created = await agent.request("session/new", where);
  return { conversation: created.sessionId, startedFresh, unsupportedConnectors, settings: created };
}

/** Every app can start a server itself; the other ways are its choice. */
const canReach = ({ mcpCapabilities }: AgentCapabilities, { way: { type } }: ConnectorServer): boolean =>
  type === "stdio" || Boolean(mcpCapabilities?.[type]);

const pairs = (texts: Readonly<Record<string, string>>) =>
  Object.entries(texts).map(([name, value]) => ({ name, value }));

const describeServer = ({ name, way }: Omit<ConnectorServer, "id">): McpServer =>
  way.type === "stdio"
    ? { name, command: way.command, args: [...way.args], env: pairs(way.env) }
    : { type: way.type, name, url: way.url, headers: pairs(way.headers) };

function sessionPlace(
  { cwd, directories, tools, connectors }: AgentStart,
  able: AgentCapabilities,
): NewSessionRequest {
  const headers = { Authorization: `Bearer ${tools.token}` };
  const own: ConnectorServer = { id: "", name: TOOL_SERVER, way: { type: "http", url: tools.url, headers } };
  return {
    cwd,
    mcpServers: [own, ...connectors].filter((server) => canReach(able, server)).map(describeServer),
    ...(able.sessionCapabilities?.additionalDirectories ? { additionalDirectories: [...directories] } : {}),
  };
}

async function goOn(
  agent: ClientContext,
  { sessionCapabilities, loadSession }: AgentCapabilities,
  session: NewSessionRequest & { readonly sessionId: string },
): Promise<ReportedSettings> {
  if (sessionCapabilities?.resume) return agent.request("session/resume", session);
  if (loadSession) return (await agent.request("session/load", session)) ?? {};
  throw new Error("The AI app keeps no conversations");
}

/** Which of the offered answers stands for a decision, the preferred one first. */
const ANSWERS: Readonly<Record<PermissionDecision, readonly string[]>> = {
  allow: ["allow_once", "allow_always"],
  deny: ["reject_once", "reject_always"],
  cancelled: [],
};

function tell(update: SessionUpdate, listener: AgentListener): void {
  switch (update.sessionUpdate) {
    case "agent_message_chunk":
      if (update.content.type === "text") listener.text(update.content.text, update.messageId ?? null);
      return;
    case "session_info_update": {
      const title = cutSessionTitle(update.title ?? "").trim();
      if (title !== "") listener.event({ type: "session_title", payload: { title } });
      return;
    }
    case "usage_update":
      listener.contextUsage({
        context_tokens: update.used,
        context_window_tokens: update.size,
        cost_usd: update.cost?.currency === "USD" ? update.cost.amount : null,
      });
      return;
    case "notice": {
      const message = [update.title, update.description].filter(Boolean).join(": ");
      listener.event({ type: "warning", payload: { message } });
    }
  }
}

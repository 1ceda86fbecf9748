// Newer Runtimes take with each message where its text came from (`history_content`) and what the page can
// show (`client_context`). The tool list says which tools take them; it is read once per connection.

import { z } from "zod";
import type { Locale } from "../../i18n/locales";
import type { SessionEvent } from "../protocol/events";
import { type HistoryContent, HistoryContentSchema } from "../protocol/history-content";
import { UUID_V7 } from "../protocol/ids";
import type { RuntimeTool } from "../protocol/tools/define";

/** What is read of the Runtime's tool list. */
export const ToolListSchema = z.object({
  tools: z.array(
    z.object({
      name: z.string(),
      inputSchema: z.object({ properties: z.record(z.string(), z.unknown()).optional() }),
    }),
  ),
});

export type ToolArguments = Readonly<Record<string, unknown>>;

/** What a Runtime caller offers here; one that cannot list tools sends neither argument. */
export interface ToolLister {
  listTools?(): Promise<unknown>;
  connectionEpoch?(): number;
}

/** What only the half that makes the call knows. */
export interface ClientSide {
  /** The language of the page; null where there is none. */
  locale(): Locale | null;
  /** Whether the page can show embedded views. */
  viewsAvailable(): boolean;
  /** Whether the Runtime is known to have the app API level that this version is built for. */
  isCurrentAppApi(): boolean;
  /** The `app_scope` of a call, or an empty record. */
  appScope(tool: Messenger, args: ToolArguments): ToolArguments;
  /** Told when the tool list could not be had. */
  reportToolListFailure(error: unknown): void;
}

/** The tools that declare `history_content`, and those that declare `client_context` behind "client:". */
type ToolSupport = ReadonlySet<string>;

const NO_SUPPORT: ToolSupport = new Set();

/** What is asked here of a tool. */
type Messenger = Pick<RuntimeTool, "name" | "message" | "accountScope">;

const has = (args: ToolArguments, name: string) => args[name] !== undefined;

/** Whether a call hands a message to an AI app. */
export function carriesMessage({ message }: Messenger, args: ToolArguments): boolean {
  if (message === "first")
    return has(args, "prompt") || (has(args, "first_delivery") && has(args, "history_content"));
  return message === "further" && has(args, "message");
}

export const takesClientContext = ({ message }: Messenger, args: ToolArguments): boolean =>
  message !== undefined && has(args, message === "first" ? "first_delivery" : "message");

interface SupportReading {
  readonly epoch: number | undefined;
  readonly supported: Promise<ToolSupport>;
  /** Set once the reading has finished. */
  known: ToolSupport | null;
}

const supportReadings = new WeakMap<ToolLister, SupportReading>();

/** The tool support of the caller's connection; calls that come while it is read share the reading. */
export function historyToolSupport(caller: ToolLister, client: ClientSide): Promise<ToolSupport> {
  if (caller.listTools === undefined) return Promise.resolve(NO_SUPPORT);
  const current = currentReading(caller);
  if (current !== null) return current.supported;
  const reading: SupportReading = {
    epoch: caller.connectionEpoch?.(),
    supported: readToolSupport(caller, client).then((support) => {
      reading.known = support;
      return support;
    }),
    known: null,
  };
  supportReadings.set(caller, reading);
  return reading.supported;
}

function currentReading(caller: ToolLister): SupportReading | null {
  const reading = supportReadings.get(caller);
  return reading !== undefined && reading.epoch === caller.connectionEpoch?.() ? reading : null;
}

async function readToolSupport(caller: ToolLister, client: ClientSide): Promise<ToolSupport> {
  try {
    const list = ToolListSchema.safeParse(await caller.listTools?.());
    const support = new Set<string>();
    for (const { name, inputSchema } of list.data?.tools ?? []) {
      const properties = inputSchema.properties ?? {};
      if (Object.hasOwn(properties, "history_content")) support.add(name);
      if (Object.hasOwn(properties, "client_context")) support.add(`client:${name}`);
    }
    return support;
  } catch (error) {
    client.reportToolListFailure(error);
    return NO_SUPPORT;
  }
}

/**
 * The arguments with the history content that the Runtime takes, or without any. Throws when the calling
 * code gave one that is none.
 */
export function shapeHistoryContent(
  args: ToolArguments,
  tool: Messenger,
  supported: boolean,
  client: ClientSide,
): ToolArguments {
  const { history_content: given, ...rest } = args;
  const current = client.isCurrentAppApi();
  const firstDelivery = has(args, "first_delivery");
  if (!supported || !carriesMessage(tool, args) || (firstDelivery && !current)) return rest;
  const content: HistoryContent = given === undefined ? { origin: "app" } : HistoryContentSchema.parse(given);
  if (content.origin === "app") return { ...rest, history_content: content };
  const { origin, text, locale = client.locale(), client_view = clientView(client) } = content;
  return { ...rest, history_content: current ? { origin, text, locale, client_view } : { origin, text } };
}

const clientView = (client: ClientSide) => ({ available: client.viewsAvailable(), locale: client.locale() });

/** The arguments with the history content and the client context that the Runtime takes. */
export function withClientContext(
  args: ToolArguments,
  tool: Messenger,
  support: ToolSupport | null,
  client: ClientSide,
): ToolArguments {
  const shaped = shapeHistoryContent(args, tool, support?.has(tool.name) ?? false, client);
  const locale = client.locale();
  if (locale === null || !support?.has(`client:${tool.name}`) || !takesClientContext(tool, args))
    return shaped;
  return { ...shaped, client_context: { locale, views: client.viewsAvailable() } };
}

/** The arguments as they are sent, or null while the tool support of the connection is not known yet. */
export function toolArgumentsNow(
  caller: ToolLister,
  tool: Messenger,
  args: ToolArguments,
  client: ClientSide,
): ToolArguments | null {
  if (!dependsOnSupport(tool, args) || caller.listTools === undefined) {
    return finalArguments(args, tool, null, client);
  }
  const support = currentReading(caller)?.known ?? null;
  return support === null ? null : finalArguments(args, tool, support, client);
}

/** The arguments as they are sent; waits for the tool support where they depend on it. */
export async function toolArgumentsFor(
  caller: ToolLister,
  tool: Messenger,
  args: ToolArguments,
  client: ClientSide,
): Promise<ToolArguments> {
  const support = dependsOnSupport(tool, args) ? await historyToolSupport(caller, client) : null;
  return finalArguments(args, tool, support, client);
}

function dependsOnSupport(tool: Messenger, args: ToolArguments): boolean {
  return carriesMessage(tool, args) || takesClientContext(tool, args);
}

function finalArguments(
  args: ToolArguments,
  tool: Messenger,
  support: ToolSupport | null,
  client: ClientSide,
): ToolArguments {
  return { ...withClientContext(args, tool, support, client), ...client.appScope(tool, args) };
}

const MESSAGE_ID_IN_TEXT = new RegExp(`msg_${UUID_V7}`);

/** Whether a tool is the Runtime's `post`, called directly or through an MCP server. */
export function isPostTool(name: string): boolean {
  return name === "post" || name.endsWith("__post");
}

/** The id of the message that the result of a `post` tells of. */
export const messageIdIn = (output: string): string | null => MESSAGE_ID_IN_TEXT.exec(output)?.[0] ?? null;

/** The messages that the events announce, each with the number of the last event that does. */
export function messageSeqMap(events: readonly SessionEvent[]): ReadonlyMap<string, number> {
  const seqs = new Map<string, number>();
  const posts = new Set<string>();
  for (const event of events) {
    if (event.type === "message") seqs.set(event.payload.message_id, event.seq);
    else if (event.type === "tool_call" && isPostTool(event.payload.tool)) posts.add(event.payload.call_id);
    else if (event.type === "tool_result" && posts.has(event.payload.call_id)) {
      const messageId = messageIdIn(event.payload.output);
      if (messageId !== null) seqs.set(messageId, event.seq);
    }
  }
  return seqs;
}

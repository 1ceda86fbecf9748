import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { z } from "zod";

// A model server that speaks like OpenAI's, so that a real AI app can work without an account. What the last
// message says chooses the answer.

const TextPartSchema = z.looseObject({ type: z.string(), text: z.string().optional() });

const ChatRequestSchema = z.looseObject({
  model: z.string(),
  stream: z.boolean().optional(),
  messages: z.array(
    z.looseObject({
      role: z.string(),
      content: z.union([z.string(), z.array(TextPartSchema)]).nullish(),
    }),
  ),
  tools: z.array(z.looseObject({ function: z.looseObject({ name: z.string() }) })).optional(),
});
type ChatRequest = z.infer<typeof ChatRequestSchema>;

type Answer =
  | { readonly text: string }
  | { readonly tool: string; readonly input: string }
  | { readonly status: number; readonly message: string };

export interface ModelServer {
  /** The address that an AI app takes as the model's base address. */
  readonly url: string;
  close(): Promise<void>;
}

const textOf = (content: ChatRequest["messages"][number]["content"]): string =>
  typeof content === "string" ? content : (content ?? []).map(({ text = "" }) => text).join("\n");

/** `tool <name> {…}` calls a tool of the app, `fail` fails, anything else is repeated. */
function answerTo({ messages, tools = [] }: ChatRequest): Answer {
  const last = messages.at(-1);
  const said = textOf(last?.content).trim();
  if (last?.role === "tool") return { text: `The tool answered: ${said.slice(0, 500)}` };
  const [, tool = "", input = ""] = said.match(/^"?tool (\S+) (\{[^\n]*\})/m) ?? [];
  if (tools.some((offered) => offered.function.name === tool)) return { tool, input };
  if (/^"?fail\b/m.test(said)) return { status: 400, message: "The model was asked to fail." };
  // A first message begins with the coworker's instructions.
  return { text: `You said: ${said.slice(said.lastIndexOf("\n") + 1)}` };
}

const USAGE = { prompt_tokens: 12, completion_tokens: 6, total_tokens: 18 };

async function reply(request: ChatRequest, response: ServerResponse): Promise<void> {
  const answer = answerTo(request);
  if ("status" in answer) {
    response.writeHead(answer.status, { "content-type": "application/json" });
    response.end(JSON.stringify({ error: { message: answer.message, type: "invalid_request_error" } }));
    return;
  }
  const common = {
    id: `chatcmpl-${randomUUID()}`,
    created: Math.floor(Date.now() / 1000),
    model: request.model,
  };
  const calls = "tool" in answer && [
    {
      index: 0,
      id: `call_${randomUUID()}`,
      type: "function",
      function: { name: answer.tool, arguments: answer.input },
    },
  ];
  const finish_reason = calls ? "tool_calls" : "stop";
  if (!request.stream) {
    const content = "text" in answer ? answer.text : null;
    const message = { role: "assistant", content, ...(calls && { tool_calls: calls }) };
    response.writeHead(200, { "content-type": "application/json" });
    const choices = [{ index: 0, message, finish_reason }];
    response.end(JSON.stringify({ ...common, object: "chat.completion", choices, usage: USAGE }));
    return;
  }
  response.writeHead(200, { "content-type": "text/event-stream" });
  const send = (delta: object, finish: string | null = null) =>
    response.write(
      `data: ${JSON.stringify({
        ...common,
        object: "chat.completion.chunk",
        choices: [{ index: 0, delta, finish_reason: finish }],
        ...(finish && { usage: USAGE }),
      })}\n\n`,
    );
  send({ role: "assistant", content: "" });
  if (calls) send({ tool_calls: calls });
  else if ("text" in answer)
    for (const word of answer.text.match(/\S+\s*|\s+/g) ?? []) send({ content: word });
  send({}, finish_reason);
  response.end("data: [DONE]\n\n");
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return JSON.parse(Buffer.concat(chunks).toString("utf8"));
}

export async function startModelServer({ port = 0 } = {}): Promise<ModelServer> {
  const server = createServer(async (request, response) => {
    try {
      if (request.method === "POST" && request.url === "/v1/chat/completions")
        return await reply(ChatRequestSchema.parse(await readJson(request)), response);
      const found = request.method === "GET" && request.url === "/v1/models";
      response.writeHead(found ? 200 : 404, { "content-type": "application/json" });
      response.end(
        JSON.stringify(found ? { object: "list", data: [{ id: "scripted", object: "model" }] } : {}),
      );
    } catch (error) {
      if (!response.headersSent) response.writeHead(400, { "content-type": "application/json" });
      response.end(JSON.stringify({ error: { message: String(error) } }));
    }
  });
  await new Promise<void>((done, fail) => server.once("error", fail).listen(port, "127.0.0.1", done));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    close: () =>
      new Promise((done) => {
        server.closeAllConnections();
        server.close(() => done());
      }),
  };
}

import { randomUUID } from "node:crypto";
import { z } from "zod";
import { type Dialect, openEvents, sendJson, textOf } from "./dialect";
import { answerTo, TOKENS, written } from "./script";

const RequestSchema = z.looseObject({
  model: z.string(),
  stream: z.boolean().optional(),
  messages: z.array(z.looseObject({ role: z.string(), content: z.unknown().optional() })),
  tools: z.array(z.looseObject({ function: z.looseObject({ name: z.string() }) })).optional(),
});

const USAGE = {
  prompt_tokens: TOKENS.in,
  completion_tokens: TOKENS.out,
  total_tokens: TOKENS.in + TOKENS.out,
};

/** The one that most models of other makers speak too. */
export const chatCompletions: Dialect = async (body, response) => {
  const { model, stream, messages, tools = [] } = RequestSchema.parse(body);
  const last = messages.at(-1);
  const answer = answerTo({
    said: textOf(last?.content).trim(),
    isToolResult: last?.role === "tool",
    has: (name) => tools.some((tool) => tool.function.name === name),
  });
  if ("status" in answer) {
    const { status, message } = answer;
    return sendJson(response, status, { error: { message, type: "invalid_request_error" } });
  }
  const common = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model };
  const calls = "tool" in answer && [
    {
      index: 0,
      id: `call_${randomUUID()}`,
      type: "function",
      function: { name: answer.tool, arguments: answer.input },
    },
  ];
  const finish_reason = calls ? "tool_calls" : "stop";
  if (!stream) {
    const content = "text" in answer ? answer.text : null;
    const message = { role: "assistant", content, ...(calls && { tool_calls: calls }) };
    const choices = [{ index: 0, message, finish_reason }];
    return sendJson(response, 200, { ...common, object: "chat.completion", choices, usage: USAGE });
  }
  const event = openEvents(response);
  const send = (delta: object, finish: string | null = null) =>
    event({
      ...common,
      object: "chat.completion.chunk",
      choices: [{ index: 0, delta, finish_reason: finish }],
      ...(finish && { usage: USAGE }),
    });
  send({ role: "assistant", content: "" });
  if (calls) send({ tool_calls: calls });
  else if ("text" in answer)
    for await (const content of written(answer, () => !response.destroyed)) send({ content });
  send({}, finish_reason);
  response.end("data: [DONE]\n\n");
};

/*
 * Tests the client together with the real transport, with only the network faked. A connected
 * client is built on a fetch that plays the Runtime: it checks address and token, answers the
 * handshake, and hands the id of each later request to the test's own answer function. What that
 * returns goes back through the transport's parsing to the call, whose result or error is then
 * compared.
 */
import { expect, it, vi } from "vitest";
import { createMcpClient } from "./mcp-client";
import { createRuntimeTransport } from "./mcp-transport";

interface Sent {
  readonly id?: number;
  readonly method: string;
  readonly params?: Record<string, unknown>;
}

const never = () => new Promise<never>(() => {});
const json = (message: object, status = 200) =>
  new Response(JSON.stringify(message), {
    status,
    headers: { "content-type": "application/json", "mcp-session-id": "ses" },
  });
const events = (...messages: readonly object[]) =>
  new Response(messages.map((message) => `event: message\ndata: ${JSON.stringify(message)}\n\n`).join(""), {
    headers: { "content-type": "text/event-stream" },
  });

/** A connected client of a Runtime that answers each call of a tool as told. */
async function open(answer: (id: number) => Response | Promise<Response>) {
  const sent: Sent[] = [];
  const onNotification = vi.fn();
  const client = createMcpClient(onNotification);
  const transport = createRuntimeTransport(
    { url: "http://127.0.0.1:4123", token: "key" },
    {
      async fetch(url, { method, body, headers: given }) {
        const headers = new Headers(given);
        expect([url, headers.get("authorization")]).toEqual(["http://127.0.0.1:4123/mcp", "Bearer key"]);
        if (method === "GET") return events({ method: "notifications/told", params: { a: 1 } });
        const message: Sent = JSON.parse(String(body));
        sent.push(message);
        const { id } = message;
        // A message without an id is a notification and gets an empty 202, so the session check
        // further down applies only to requests sent after the handshake.
        if (id === undefined) return new Response(null, { status: 202 });
        if (message.method === "initialize") return json({ id, result: { serverInfo: { version: "7" } } });
        expect(headers.get("mcp-session-id")).toBe("ses");
        return answer(id);
      },
    },
  );
  await client.connect(transport);
  return { client, sent, onNotification };
}

// In the second row an event without the call's id comes first; the transport has to pass over it
// and take the one whose id matches.
it.each<[what: string, answer: (id: number) => Response, result: object]>([
  ["JSON", (id) => json({ id, result: { structuredContent: 1 } }), { structuredContent: 1 }],
  ["events", (id) => events({ method: "other" }, { id, result: { isError: true } }), { isError: true }],
])("reads an answer that comes as %s", async (_what, answer, result) => {
  const { client, onNotification } = await open(answer);
  expect(client.version()).toBe("7");
  // Sent calls are looked up by the identity of the arguments object, so one object must serve
  // both lines; another empty one would find nothing.
  const args = {};
  expect(await client.callTool("status", args)).toEqual(result);
  // The handshake took id 0 and its notification took none, which leaves 1 for the first call.
  expect(client.sentCall(args)).toEqual({ id: 1, sessionId: "ses" });
  // Connecting does not wait for the listening stream, so the notification may arrive after the
  // call's answer.
  await vi.waitFor(() =>
    expect(onNotification).toHaveBeenCalledWith({ method: "notifications/told", params: { a: 1 } }),
  );
  client.close();
});

// In the last row the stream holds no event at all, so the transport itself raises the error, with
// the same code that closing the client gives.
it.each<[what: string, answer: (id: number) => Response, error: object]>([
  [
    "a refusal",
    (id) => json({ id, error: { code: -32_030, message: "No", data: { a: 1 } } }),
    { name: "ProtocolError", code: -32_030, data: { a: 1 } },
  ],
  ["a forgotten session", () => json({ a: 1 }, 404), { data: { status: 404, text: '{"a":1}' } }],
  ["an answer that broke off", () => events(), { code: "CONNECTION_CLOSED" }],
])("fails with %s", async (_what, answer, error) => {
  const { client } = await open(answer);
  await expect(client.callTool("status", {})).rejects.toMatchObject(error);
  client.close();
});

it("ends a call whose time is over, that nobody wants any more, or that the client's end cuts off", async () => {
  // The fake fetch ignores its abort signal, so these calls can end only because the client stops
  // waiting.
  const { client, sent } = await open(never);
  const onclose = vi.fn();
  client.onclose = onclose;
  const late = client.callTool("status", {}, { timeout: 1 });
  await expect(late).rejects.toMatchObject({ code: "REQUEST_TIMEOUT" });
  const abort = new AbortController();
  const unwanted = client.callTool("status", {}, { signal: abort.signal });
  abort.abort(new Error("Enough"));
  await expect(unwanted).rejects.toThrow("Enough");
  // The timed-out call had id 1 and the aborted one id 2; each cancellation is sent before its
  // call rejects, so both are recorded by now.
  expect(
    sent.flatMap(({ method, params }) => (method.endsWith("cancelled") ? params?.requestId : [])),
  ).toEqual([1, 2]);

  const cut = client.callTool("status", {});
  // Closing drops the transport before it ends the calls, so the cut call sends no cancellation,
  // and the second close returns before it reaches onclose.
  client.close();
  client.close();
  await expect(cut).rejects.toMatchObject({ code: "CONNECTION_CLOSED" });
  await expect(client.callTool("status", {})).rejects.toMatchObject({ code: "NOT_CONNECTED" });
  expect(onclose).toHaveBeenCalledTimes(1);
});

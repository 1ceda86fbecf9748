/*
 * Checks how a tool's arguments are shaped to what the connected Runtime declares in its tool
 * list, and how session events are turned into a map from message id to sequence number. A fake
 * connection serves the list and counts how often it is asked, while a fake page supplies locale,
 * views and app scope. `reported` is shared by the whole module, so the test that expects exactly
 * one failure in it relies on the other tests reporting none.
 */
import { describe, expect, it } from "vitest";
import type { SessionEvent } from "../protocol/events";
import { HistoryContentSchema } from "../protocol/history-content";
import { sessionTools } from "../protocol/tools/sessions";
import {
  type ClientSide,
  messageSeqMap,
  type ToolArguments,
  toolArgumentsFor,
  toolArgumentsNow,
} from "./history-provenance";

const reported: unknown[] = [];
/**
 * The flag is the one thing that varies between pages: with false, the same arguments must come
 * out in the reduced form that the older Runtime rows expect.
 */
const page = (currentAppApi: boolean): ClientSide => ({
  locale: () => "nb-NO",
  viewsAvailable: () => true,
  isCurrentAppApi: () => currentAppApi,
  // Only a tool whose `message` trait is "first" gets a scope, which is why the spawn rows expect
  // `app_scope` and the send rows do not.
  appScope: ({ message }) => (message === "first" ? { app_scope: "scope" } : {}),
  reportToolListFailure: (error) => reported.push(error),
});

const toolWith = (name: string, ...properties: string[]) => ({
  name,
  inputSchema: { properties: Object.fromEntries(properties.map((property) => [property, {}])) },
});
/**
 * The differences between the entries drive the cases: steer declares no `history_content`, only
 * spawn declares `client_context`, and status is not listed at all.
 */
const newRuntime = {
  tools: [
    toolWith("spawn", "prompt", "history_content", "client_context"),
    toolWith("send", "message", "history_content"),
    toolWith("steer", "message"),
  ],
};

function connection(list: () => unknown = () => newRuntime) {
  // Tests raise `epoch` to stand for a replaced connection and read `listed` to see how many times
  // the list was fetched.
  const state = { epoch: 1, listed: 0 };
  const caller = {
    connectionEpoch: () => state.epoch,
    async listTools() {
      state.listed += 1;
      return list();
    },
  };
  return { state, caller };
}

const person = { origin: "person", text: "Hello" };
/**
 * The locale and client view come from the page, so a row that passes only `person` and expects
 * this shows that they were filled in.
 */
const fullPerson = { ...person, locale: "nb-NO", client_view: { available: true, locale: "nb-NO" } };
const context = { locale: "nb-NO", views: true };

/**
 * Each row gives the arguments as passed and as they must be sent. A locale already in the content
 * wins over the page's: "en" stays, while `client_view` still says "nb-NO". A passed `app_scope`
 * does not win: "old" becomes "scope".
 */
const shaped: readonly [
  name: string,
  tool: "spawn" | "send" | "steer" | "status",
  currentAppApi: boolean,
  args: ToolArguments,
  sent: ToolArguments,
][] = [
  [
    "the app's own message",
    "send",
    true,
    { message: "m" },
    { message: "m", history_content: { origin: "app" } },
  ],
  ["an undeclared argument", "steer", true, { message: "m", history_content: person }, { message: "m" }],
  [
    "a reply without a message",
    "send",
    true,
    { permission_reply: {}, history_content: person },
    { permission_reply: {} },
  ],
  ["another tool", "status", true, { history_content: person }, {}],
  [
    "a person's message",
    "send",
    true,
    { message: "m", history_content: { ...person, locale: "en" } },
    { message: "m", history_content: { ...fullPerson, locale: "en" } },
  ],
  [
    "an older Runtime",
    "spawn",
    false,
    { prompt: "p", history_content: fullPerson, app_scope: "old" },
    { prompt: "p", history_content: person, app_scope: "scope" },
  ],
  [
    "a first delivery",
    "spawn",
    true,
    { first_delivery: {}, history_content: person },
    { first_delivery: {}, history_content: fullPerson, client_context: context, app_scope: "scope" },
  ],
  [
    "a first delivery to an older Runtime",
    "spawn",
    false,
    { first_delivery: {}, history_content: person },
    { first_delivery: {}, client_context: context, app_scope: "scope" },
  ],
  [
    "a first delivery without content",
    "spawn",
    true,
    { first_delivery: {} },
    { first_delivery: {}, client_context: context, app_scope: "scope" },
  ],
];

describe("tool arguments", () => {
  it.each(shaped)("carry what the Runtime takes: %s", async (_name, tool, currentAppApi, args, sent) => {
    expect(
      await toolArgumentsFor(connection().caller, sessionTools[tool], args, page(currentAppApi)),
    ).toEqual(sent);
  });

  it("read the tool list once per connection, and wait for it", async () => {
    const { state, caller } = connection();
    const args = { message: "m" };
    const now = () => toolArgumentsNow(caller, sessionTools.send, args, page(true));
    expect(now()).toBeNull();
    // Both calls start before the list has arrived and must share one request, so `listed` is 1
    // afterwards and not 2.
    const waiting = [1, 2].map(() => toolArgumentsFor(caller, sessionTools.send, args, page(true)));
    expect(now()).toBeNull();
    const [first] = await Promise.all(waiting);
    expect(now()).toEqual(first);
    expect(state.listed).toBe(1);

    // A list belongs to the epoch in which it was read. After the change the synchronous path has
    // to answer null again until a second fetch is through.
    state.epoch = 2;
    expect(now()).toBeNull();
    await toolArgumentsFor(caller, sessionTools.send, args, page(true));
    expect(state.listed).toBe(2);
  });

  it("carry nothing when the list cannot be had, which is reported once", async () => {
    const failure = new Error("offline");
    const { caller } = connection(() => {
      throw failure;
    });
    const send = () => toolArgumentsFor(caller, sessionTools.send, { message: "m" }, page(true));
    // The calls run one after the other, so the second shows that the failure is remembered: the
    // message still goes out, without `history_content`, and nothing is reported again.
    expect([await send(), await send()]).toEqual([{ message: "m" }, { message: "m" }]);
    expect(reported).toEqual([failure]);
    // A caller without `listTools` has nothing to wait for, so the answer comes at once instead of
    // null, and the undeclared content is dropped.
    expect(
      toolArgumentsNow({}, sessionTools.send, { message: "m", history_content: person }, page(true)),
    ).toEqual({
      message: "m",
    });
  });

  it("refuse a history content that is none", async () => {
    // A person's content needs its text. The call rejects here instead of sending the message with
    // the content left out.
    const args = { message: "m", history_content: { origin: "person" } };
    await expect(
      toolArgumentsFor(connection().caller, sessionTools.send, args, page(true)),
    ).rejects.toThrow();
  });
});

it("HistoryContentSchema refuses unknown fields in both members", () => {
  for (const content of [fullPerson, { origin: "app" }]) {
    expect(HistoryContentSchema.parse(content)).toEqual(content);
    expect(HistoryContentSchema.safeParse({ ...content, extra: 1 }).success).toBe(false);
  }
});

it("maps messages to the events that announce them", () => {
  const id = (last: number) => `msg_0199f2a0-0000-7000-8000-00000000000${last}`;
  const call = (seq: number, call_id: string, tool: string): SessionEvent => ({
    seq,
    at: 0,
    type: "tool_call",
    payload: { call_id, tool, input: "" },
  });
  const result = (seq: number, call_id: string, output: string): SessionEvent => ({
    seq,
    at: 0,
    type: "tool_result",
    payload: { call_id, is_error: false, output },
  });
  const message: SessionEvent = {
    seq: 9,
    at: 0,
    type: "message",
    payload: {
      message_id: id(3),
      seq: 1,
      from_session: null,
      from_harness: null,
      kind: "note",
      subject: "",
    },
  };
  // The results arrive in the opposite order of the calls, so they can only be matched by
  // `call_id`. The id of message 2 appears twice, as the output of a differently named tool and as
  // a `reply_to`, and neither may enter the map.
  const events = [
    call(1, "a", "mcp__mivo_runtime__post"),
    call(2, "b", "post_message"),
    result(3, "b", id(2)),
    result(4, "a", `{"message_id":"${id(1)}","reply_to":"${id(2)}"}`),
    message,
  ];
  // Message 1 gets 4, the number of the result and not of its call, which was 1. Message 3 gets 9
  // from the event itself, not the 1 inside its payload.
  expect([...messageSeqMap(events)]).toEqual([
    [id(1), 4],
    [id(3), 9],
  ]);
});

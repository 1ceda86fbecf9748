import { installHandledReporter } from "@mivo/shared/report/handled";
import { beforeEach, expect, it } from "vitest";
import { createMarketplaceCaller } from "./caller";

const sites: string[] = [];
beforeEach(() => {
  sites.length = 0;
  installHandledReporter((_, { site }) => void sites.push(site));
});

const page = { items: [], next_cursor: null };
const cancelled = { ok: false, error: "cancelled" };

/** A caller whose channel answers the requests in this way, and what went over it. */
function open(answer: () => unknown) {
  const sent: unknown[] = [];
  const caller = createMarketplaceCaller({
    async marketplace(payload) {
      sent.push(payload);
      return answer();
    },
  });
  return { caller, sent };
}

it("sends each request under an id of its own", async () => {
  const { caller, sent } = open(() => ({ ok: true, value: page }));
  expect(await caller.search("mail", { kind: "skill" })).toEqual({ ok: true, value: page });
  await caller.list();
  expect(sent).toMatchObject([
    { request: { action: "list", query: { q: "mail", kind: "skill" } } },
    { request: { action: "list", query: {} } },
  ]);
  expect(new Set(sent.map((payload) => Object(payload).request_id)).size).toBe(2);
});

it.each<[string, () => unknown, string, string[]]>([
  ["a refusal", () => ({ ok: false, error: "withdrawn" }), "withdrawn", []],
  ["another action's value", () => ({ ok: true, value: page }), "invalid_response", ["marketplace.reply"]],
  ["a channel that fails", () => Promise.reject(new Error()), "invalid_response", ["marketplace.reply"]],
])("gives %s as a value", async (_, answer, error, reported) => {
  expect(await open(answer).caller.status(crypto.randomUUID())).toEqual({ ok: false, error });
  expect(sites).toEqual(reported);
});

it("cancels by the request's id, and asks for nothing that is cancelled already", async () => {
  const control = new AbortController();
  let finish = (_: unknown) => {};
  const { caller, sent } = open(
    () =>
      new Promise((resolve) => {
        finish = resolve;
      }),
  );
  const reply = caller.list({}, control.signal);
  const finishList = finish;
  control.abort();
  finishList({ ok: true, value: page });
  expect(await reply).toEqual(cancelled);
  expect(sent).toMatchObject([{ request: {} }, { request_id: Object(sent[0]).request_id, cancel: true }]);

  expect(await caller.list({}, control.signal)).toEqual(cancelled);
  expect(sent).toHaveLength(2);
});

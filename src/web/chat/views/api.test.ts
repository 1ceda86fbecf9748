import type { ViewsRequest } from "@mivo/shared/runtime/views";
import { expect, it } from "vitest";
import { createViewsApi } from "./api";
import type { ViewReference } from "./reference";

const { signal } = new AbortController();
const reference = { entry: "a.md", sessionId: "s" } as ViewReference;
const diagnostic = { isolation: "shared", root_kind: "project_folder" } as const;
const roots = ["/garden", "/garden by now"].map((path) => ({ path, diagnostic }));
const mount = {
  mount_id: "m",
  entry: "a.md",
  capability: "c0",
  expires_at: "2030-01-01T00:00:00Z",
  local_origin: "http://127.0.0.1:1",
};
const revision = "a1".repeat(32);

/** An API whose Runtime gives these answers one after the other. */
function apiOver(...answers: readonly [status: number, body?: unknown, headers?: Record<string, string>][]) {
  const sent: ViewsRequest[] = [];
  const rest = [...answers];
  const send = async (body: ViewsRequest) => {
    sent.push(body);
    const [status, answer, headers = {}] = rest.shift() ?? [200, { ok: true }];
    return new Response(answer === undefined ? null : JSON.stringify(answer), { status, headers });
  };
  return { sent, api: createViewsApi(send, async () => roots, { edit: true }) };
}

it("gives a view only once its file is known to be there, in the first folder that has it", async () => {
  const there = [200, { mounts: [{ mount_id: "m", state: "available", revision }] }] as const;
  const gone = [200, { mounts: [{ mount_id: "m", state: "unavailable", error: "not_found" }] }] as const;
  const closed = [200, { ok: true }] as const;
  const open = (root: string) => ({ action: "open", root, entry: "a.md" });
  const look = { action: "status", mount_ids: ["m"] };
  const close = { action: "close", mount_id: "m" };

  const found = apiOver([200, mount], [...there]);
  expect(await found.api.open(reference, signal)).toMatchObject({ ok: true, value: { revision } });
  expect(found.sent).toEqual([open("/garden"), look]);
  const moved = apiOver([200, mount], [...gone], [...closed], [200, mount], [...there]);
  expect(await moved.api.open(reference, signal)).toMatchObject({ ok: true });
  expect(moved.sent).toEqual([open("/garden"), look, close, open("/garden by now"), look]);
  const lost = apiOver([200, mount], [...gone], [...closed], [200, mount], [...gone]);
  expect(await lost.api.open(reference, signal)).toEqual({ ok: false, reason: "missing" });
  expect(lost.sent.at(-1)).toEqual(close);
});

it.each([
  ["a busy Runtime", [429, undefined, { "retry-after": "120" }], { reason: "offline", retryAfterMs: 60_000 }],
  ["one that does not say how long", [429], { reason: "offline", retryAfterMs: 1000 }],
  ["nobody there", [503], { reason: "offline" }],
  [
    "a large file",
    [422, { code: "view_unavailable", details: { view_error: "too_large" } }],
    { reason: "too_large" },
  ],
  ["a code of a newer Runtime", [422, { code: "haunted" }], { reason: "error" }],
  ["something else", [200, { ok: 1 }], { reason: "error" }],
] as const)("understands the refusal of %s", async (_who, answer, failure) => {
  expect(await apiOver([...answer]).api.open(reference, signal)).toEqual({ ok: false, ...failure });
});

it("sends no text that cannot be saved, and takes no silence for success", async () => {
  const { api, sent } = apiOver([200, { state: "saved", written: true, snapshot: { text_base64: "QR==" } }]);
  const publish = async (text: string) => {
    const result = await api.edit?.publish("m", revision, text, signal);
    return result?.ok ? result.value : result;
  };
  expect(await publish("\ud83d")).toEqual({ state: "refused", reason: "unsupported_encoding" });
  expect(await publish("a".repeat(2_097_154))).toEqual({ state: "refused", reason: "too_large" });
  expect(sent).toEqual([]);
  expect(await publish("a")).toEqual({ ok: false, reason: "error" });
});

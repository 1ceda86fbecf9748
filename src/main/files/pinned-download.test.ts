import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { expect, it } from "vitest";
import { createEmitter } from "../../../platform/desktop-host/src/events";
import type { HostResponse, RequestEvents } from "../host";
import { fetchPinned, isPinnedUrl, type PinnedOptions } from "./pinned-download";

const HOSTS = ["models.test", "cdn.test"];
const START = "https://models.test/0";

it.each([
  ["https://models.test/a", true],
  ["https://models.test:443/a", true],
  ["https://models.test:8443/a", false],
  ["http://models.test/a", false],
  ["https://sub.models.test/a", false],
  ["https://somebody@models.test/a", false],
  ["https://:secret@models.test/a", false],
  ["models.test/a", false],
])("%s is pinned: %s", (address, isPinned) => {
  expect(isPinnedUrl(address, HOSTS)).toBe(isPinned);
});

type Answer = string | { readonly status: number; readonly headers?: object; readonly body: Readable };

/** A client that is redirected from each text to the next, and told what it was asked. */
function scriptedClient(answers: readonly Answer[]) {
  const asked: string[] = [];
  const client = {
    asked,
    request() {
      const { on, emit } = createEmitter<RequestEvents>();
      const rest = [...answers];
      const next = () => {
        const answer = rest.shift();
        if (typeof answer === "string") emit("redirect", 302, answer);
        else if (answer)
          emit(
            "response",
            Object.assign(answer.body, {
              statusCode: answer.status,
              headers: answer.headers ?? {},
            }) as HostResponse,
          );
      };
      const abort = () => void asked.push("abort");
      return { on, abort, setHeader: () => {}, send: () => next(), followRedirect: () => next() };
    },
  };
  const fetch = (options: PinnedOptions = {}) => fetchPinned(client.request, START, options, HOSTS);
  return { ...client, fetch };
}

const hops = (count: number) => Array.from({ length: count }, (_, hop) => `https://cdn.test/${hop}`);
const found = () => ({ status: 200, body: Readable.from([Buffer.from("model")]) });

it("follows five redirects between its hosts, and not one more or elsewhere", async () => {
  const { body } = await scriptedClient([...hops(5), found()]).fetch();
  expect(await text(body ?? Readable.from([]))).toBe("model");
  await expect(scriptedClient([...hops(6), found()]).fetch()).rejects.toThrow("Too many pinned");
  const client = scriptedClient(["https://elsewhere.test/", found()]);
  await expect(client.fetch()).rejects.toThrow("host refused");
  expect(client.asked).toContain("abort");
});

it("gives the status without a body where there is no file", async () => {
  const headers = { "Set-Thing": ["a", "b"] };
  const reply = await scriptedClient([{ status: 404, headers, body: Readable.from(["no"]) }]).fetch();
  expect(reply).toMatchObject({ status: 404 });
  expect(reply.body).toBeUndefined();
  expect(reply.header("set-thing")).toBe("a, b");
});

it("ends the next read once it is cancelled, and asks nobody when it was cancelled before", async () => {
  const cancel = new AbortController();
  const endless = new Readable({ read() {} });
  endless.push("mo");
  const client = scriptedClient([{ status: 206, body: endless }]);
  const { body } = await client.fetch({ signal: cancel.signal });
  const chunks = body?.[Symbol.asyncIterator]();
  expect(String((await chunks?.next())?.value)).toBe("mo");
  const next = chunks?.next();
  cancel.abort();
  await expect(next).rejects.toMatchObject({ name: "AbortError", message: "Pinned download cancelled" });
  expect(client.asked).toEqual(["abort"]);

  const late = scriptedClient([found()]);
  await expect(late.fetch({ signal: AbortSignal.abort("too late") })).rejects.toBe("too late");
  expect(late.asked).toEqual([]);
});

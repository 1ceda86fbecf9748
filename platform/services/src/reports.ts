import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Route } from "./http";

/** One thing that was sent in: a crash-report envelope, a minidump or a batch of usage events. */
export interface Received {
  readonly kind: "envelope" | "minidump" | "events";
  readonly at: string;
  readonly content: unknown;
}

export interface EnvelopeItem {
  readonly header: Readonly<Record<string, unknown>>;
  /** JSON where it is JSON, the text otherwise. */
  readonly payload: unknown;
}

const KEPT = 1000;

const readJson = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
};

/** An envelope is lines: its header, then for each item a header and the payload of the length it names. */
function readEnvelope(bytes: Buffer) {
  let position = 0;
  const line = () => {
    const end = bytes.indexOf("\n", position);
    const text = bytes.subarray(position, end < 0 ? undefined : end).toString("utf8");
    position = end < 0 ? bytes.length : end + 1;
    return text;
  };
  const header = readJson(line());
  const items: EnvelopeItem[] = [];
  while (position < bytes.length) {
    const text = line();
    if (text === "") continue;
    const itemHeader = readJson(text) as EnvelopeItem["header"];
    const { length } = itemHeader;
    if (typeof length !== "number") items.push({ header: itemHeader, payload: readJson(line()) });
    else {
      const payload = bytes.subarray(position, position + length).toString("utf8");
      items.push({ header: itemHeader, payload: readJson(payload) });
      position += length + 1;
    }
  }
  return { header, items };
}

/** Takes in crash reports and usage events and keeps them where they can be read. */
export function createReportIntake(folder?: string) {
  const received: Received[] = [];
  const file = folder && join(folder, "received.jsonl");
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (file) appendFileSync(file, "", { mode: 0o600 });

  const keep = (kind: Received["kind"], content: unknown) => {
    const entry: Received = { kind, at: new Date().toISOString(), content };
    received.push(entry);
    if (received.length > KEPT) received.shift();
    if (file) appendFileSync(file, `${JSON.stringify(entry)}\n`);
    return { body: {} };
  };

  const routes: readonly Route[] = [
    {
      method: "POST",
      path: "/",
      handle: async (request) => keep("envelope", readEnvelope(await request.body())),
    },
    {
      method: "POST",
      path: "/minidump",
      async handle(request) {
        const body = new Response(new Uint8Array(await request.body()), {
          headers: { "content-type": request.headers["content-type"] ?? "" },
        });
        const fields: Record<string, unknown> = Object.fromEntries(request.url.searchParams);
        for (const [name, value] of await body.formData())
          fields[name] = typeof value === "string" ? value : { name: value.name, bytes: value.size };
        return keep("minidump", fields);
      },
    },
    { method: "POST", path: /^\/batch\/?$/, handle: async (request) => keep("events", await request.json()) },
  ];

  return { routes, received: (): readonly Received[] => received };
}

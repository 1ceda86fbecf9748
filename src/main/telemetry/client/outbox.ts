/*
 * Builds the transport that the client sends through. Each envelope passes the gate once, gets a
 * mark with its kind and digest, and enters the library's offline queue. An attempt that throws
 * makes the queue hand the envelope to checkedStore, which later gives it back for another
 * attempt. Two tables join the stages: known ties an envelope object to its permit, and permits
 * finds that permit again by digest after a trip through the disk.
 */
import { createHash } from "node:crypto";
import { DigestSchema } from "@mivo/shared/values/digest";
import {
  type BaseTransportOptions,
  createTransport,
  type Envelope,
  type Event,
  makeOfflineTransport,
  type OfflineStore,
  type Transport,
  type TransportMakeRequestResponse,
} from "@sentry/core";
import { z } from "zod";
import type { HostNetwork } from "../../host";
import { type EnvelopeGate, type Permit, REPORT_KINDS, type ReportKind } from "./envelope-gate";
import { createOutboxStore, type TakenEnvelope, writtenItems } from "./outbox-store";

// The last station of a report: it leaves now, or waits on disk until the service can be reached. Whatever waits is
// checked again before every attempt, and a file that was changed is thrown away.

const DEADLINE_MS = 15_000;
const MAX_DIGESTS = 256;

/** Stands in an envelope's header while it is in here. */
const OutboxMarkSchema = z.strictObject({
  version: z.literal(1),
  kind: z.enum(REPORT_KINDS),
  digest: DigestSchema,
});
type OutboxMark = z.infer<typeof OutboxMarkSchema>;

type Header = Readonly<Record<string, unknown>>;
const headerOf = (envelope: Envelope) => envelope[0] as Header;
/**
 * Gives a new envelope object, which has no entry in known until one is set.
 */
const withHeader = (header: Header, envelope: Envelope) => [header, envelope[1]] as unknown as Envelope;

/**
 * Covers the event id and the items, not the rest of the header, so that a new sent_at, an added
 * dsn or the mark itself leaves it valid. Bytes are hashed in the same written form that the store
 * uses, so memory and disk agree.
 */
const digestOf = (envelope: Envelope): string =>
  createHash("sha256")
    .update(JSON.stringify([headerOf(envelope).event_id, writtenItems(envelope)]))
    .digest("hex");

function marked(envelope: Envelope, kind: ReportKind, digest: string): Envelope {
  const mivo_outbox: OutboxMark = { version: 1, kind, digest };
  return withHeader({ ...headerOf(envelope), mivo_outbox }, envelope);
}

interface Entry {
  readonly digest: string;
  readonly permit: Permit;
  /** Takes a report that waited off the disk. */
  readonly forget?: TakenEnvelope["forget"];
}

interface OutboxOptions {
  readonly gate: EnvelopeGate;
  /** Whether reports of a kind may leave now. */
  readonly isAllowed: (kind: ReportKind) => boolean;
  readonly dsn: string;
  /** Where reports wait. */
  readonly folder: string;
  readonly fetch: HostNetwork["fetch"];
}

export function createOutboxTransport(outbox: OutboxOptions): (options: BaseTransportOptions) => Transport {
  // Holds the permits of this process, whose functions cannot be written to a file.
  const permits = new Map<string, Permit>();
  const known = new WeakMap<Envelope, Entry>();

  const remember = (digest: string, permit: Permit) => {
    // A Map gives its keys in order of insertion, so the first is the oldest; it makes room once
    // 256 are held.
    const [oldest] = permits.keys();
    if (oldest !== undefined && permits.size >= MAX_DIGESTS) permits.delete(oldest);
    permits.set(digest, permit);
  };
  /** The entry of an envelope that is still what it was. */
  const entryOf = (envelope: Envelope) => {
    // The digest is computed anew, so an envelope that changed after its approval counts as
    // unknown.
    const entry = known.get(envelope);
    return entry && digestOf(envelope) === entry.digest ? entry : undefined;
  };

  const checkedStore = (store: ReturnType<typeof createOutboxStore>): OfflineStore => {
    const keep = async (envelope: Envelope, isRetry: boolean) => {
      const { permit, forget } = entryOf(envelope) ?? {};
      // Unknown envelopes and volatile reports end here and are not written.
      if (!permit || permit.volatile) return;
      const plain = withoutRejectionTexts(envelope);
      // Taken after the texts were removed, because it must match what the file will hold. The
      // permit is filed under it too, so that a later success in this process still reaches
      // acknowledged.
      const digest = digestOf(plain);
      remember(digest, permit);
      // A report that may not leave now lets the others pass.
      const add = isRetry && permit.allowed() ? store.unshift : store.push;
      await add(marked(plain, permit.kind, digest));
      // The old file goes after the new one was written, so that an end of the process in between
      // leaves the report twice rather than not at all.
      await forget?.();
    };
    const take = async (): Promise<Envelope | undefined> => {
      // Goes on past files with a bad mark until one is good or the store has no more to give.
      for (let waiting = await store.shift(); waiting; waiting = await store.shift()) {
        const { envelope, forget } = waiting;
        const mark = validMark(envelope);
        if (!mark) {
          await forget();
          continue;
        }
        const { kind, digest } = mark;
        // A session that waited without a dsn in its header gets the current one; the digest does
        // not cover it, so the mark still holds.
        const hasDsn = kind !== "session" || typeof headerOf(envelope).dsn === "string";
        const complete = hasDsn ? envelope : withHeader({ ...headerOf(envelope), dsn: outbox.dsn }, envelope);
        // After a restart no permit is known for the digest. The general rule for the kind decides
        // then, and nobody is told of the success.
        const permit = permits.get(digest) ?? { kind, allowed: () => outbox.isAllowed(kind) };
        // Must name the object that is returned, since the attempt looks it up by identity.
        known.set(complete, { digest, permit, forget });
        return complete;
      }
      return undefined;
    };
    return {
      push: (envelope) => keep(envelope, false),
      unshift: (envelope) => keep(envelope, true),
      shift: take,
    };
  };

  const createAttempts = (options: BaseTransportOptions): Transport => {
    const transport = createTransport(options, ({ body }) => post(outbox.fetch, options.url, body));
    const send = async (envelope: Envelope): Promise<TransportMakeRequestResponse> => {
      const entry = entryOf(envelope);
      // Answers without an error, so the queue does not keep the envelope.
      if (!entry) return {};
      const { permit, digest, forget } = entry;
      // Throwing sends the report back to the store, where keep puts it behind the others.
      if (!permit.allowed())
        throw new Error("Telemetry consent is closed; retain the authorized queued report");
      // The mark is for the outbox alone and does not go to the service.
      const { mivo_outbox: _, ...header } = headerOf(envelope);
      const response = await transport.send(withHeader(header, envelope));
      const { statusCode = 0 } = response;
      // A 503 throws, so the report is kept for another attempt. A 400 is final like a 200: the
      // file is removed, but only 200 to 299 counts as acknowledged.
      if (statusCode >= 500) throw new Error(`The ingest answered ${statusCode}`);
      await forget?.();
      if (statusCode >= 200 && statusCode < 300) {
        permit.acknowledged?.();
        permits.delete(digest);
      }
      return response;
    };
    return { send, flush: transport.flush };
  };

  return (options) => {
    const queue = makeOfflineTransport(createAttempts)({
      ...options,
      createStore: () => checkedStore(createOutboxStore(outbox.folder)),
      flushAtStartup: true,
    });
    const send = async (envelope: Envelope): Promise<TransportMakeRequestResponse> => {
      // The gate rewrites the envelope in place, so the digest below must come after it. What it
      // refuses gets an empty answer and never reaches the queue.
      const permit = outbox.gate(envelope);
      if (!permit?.allowed()) return {};
      // Shows the envelope as it would leave, then stops: nothing is sent, stored or acknowledged.
      if (permit.withhold) {
        permit.withhold(envelope);
        return {};
      }
      const digest = digestOf(envelope);
      const copy = marked(envelope, permit.kind, digest);
      remember(digest, permit);
      // Must be set before the queue gets the copy, or the attempt would find no entry and drop
      // it.
      known.set(copy, { digest, permit });
      return queue.send(copy);
    };
    return { send, flush: queue.flush };
  };
}

async function post(
  fetch: HostNetwork["fetch"],
  url: string,
  body: string | Uint8Array,
): Promise<TransportMakeRequestResponse> {
  const signal = AbortSignal.timeout(DEADLINE_MS);
  const request = { method: "POST", body: body as RequestInit["body"], signal };
  const headers = { "content-type": "application/x-sentry-envelope" };
  try {
    const response = await fetch(url, { ...request, headers });
    // The answer's body is not needed; cancelling it frees the connection.
    await response.body?.cancel();
    return {
      statusCode: response.status,
      headers: {
        "retry-after": response.headers.get("retry-after"),
        "x-sentry-rate-limits": response.headers.get("x-sentry-rate-limits"),
      },
    };
  } catch (error) {
    // Names the deadline as the cause. Either error reaches the queue, which then keeps the
    // report.
    if (signal.aborted) throw new Error("The ingest did not answer within the report deadline");
    throw error;
  }
}

function validMark(envelope: Envelope): OutboxMark | undefined {
  // safeParse does not throw: a missing or malformed mark gives undefined, and take removes the
  // file.
  const mark = OutboxMarkSchema.safeParse(headerOf(envelope).mivo_outbox).data;
  if (!mark || mark.digest !== digestOf(envelope)) return undefined;
  const types = (envelope[1] as readonly (readonly [{ readonly type: string }, unknown])[]).map(
    ([{ type }]) => type,
  );
  // A mark of kind event allows event items and attachments; a feedback item under it fails, and
  // so does an attachment beside a session.
  const isOwn = (type: string) => type === mark.kind || (type === "attachment" && mark.kind !== "session");
  return types.every(isOwn) ? mark : undefined;
}

/** What a rejection said never waits on disk. */
function withoutRejectionTexts(envelope: Envelope): Envelope {
  const items = envelope[1] as readonly (readonly [{ readonly type: string }, unknown])[];
  const plain = items.map((item) =>
    item[0].type === "event" ? [item[0], withoutRejectionText(item[1] as Event)] : item,
  );
  return [envelope[0], plain] as unknown as Envelope;
}

function withoutRejectionText(event: Event): Event {
  const { values = [] } = event.exception ?? {};
  const isRejection = ({ mechanism }: (typeof values)[number]) =>
    mechanism?.type.includes("unhandledrejection");
  // One rejection among the exceptions is enough to blank all that have a mechanism; other events
  // come back untouched. The result is a copy, so an envelope in memory keeps its texts and only
  // the file lacks them.
  if (!values.some(isRejection)) return event;
  return {
    ...event,
    exception: {
      // Its causes may say the same.
      values: values.map((value) =>
        value.mechanism
          ? {
              ...value,
              value: "",
              mechanism: { ...value.mechanism, data: { rejection_message_omitted: true } },
            }
          : value,
      ),
    },
  };
}

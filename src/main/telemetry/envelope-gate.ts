/*
 * Holds back an envelope unless one of its payloads was approved, and rewrites an approved one in
 * place. The gate finds the approved item, checks that its type, its id and the number of reports
 * fit the permit, and then builds header and items anew. Attachments are matched against those
 * registered with the approval and replaced by their scrubbed bytes. Taking an approval uses it
 * up, so the same payload does not pass twice. For transactions the permit is made separately,
 * from the answer of the trace bookkeeping.
 */
import type { Attachment, AttachmentItem, Envelope, EnvelopeItem, Event } from "@sentry/core";
import type { TraceCandidate, takeTraceSpan } from "./traces";

/** What a report that leaves can be. */
export const REPORT_KINDS = ["event", "feedback", "session", "transaction"] as const;
export type ReportKind = (typeof REPORT_KINDS)[number];

/** The program's word that one report may leave. */
export interface Permit {
  readonly kind: ReportKind;
  /** Asked again before every attempt. */
  readonly allowed: () => boolean;
  /** Called once the service has taken the report. */
  readonly acknowledged?: () => void;
  /** The permission ends with the process, so the report is never kept for later. */
  readonly volatile?: boolean;
  /** The consent under which a transaction leaves. */
  readonly trace?: TraceCandidate;
}

/**
 * What take hands out for one payload: the permission, and the attachments that may go along.
 */
export interface Approval {
  readonly permit: Permit;
  readonly attachments: readonly Attachment[];
}

export interface GateOptions {
  /** What was approved of an envelope's payload; gives it once. */
  readonly take: (payload: object) => Approval | undefined;
  readonly dsn: () => string;
  readonly hasTracing: () => boolean;
  readonly scrubText: (text: string) => string;
  readonly scrubEvent: (event: Event) => Event;
}

/** Rewrites an envelope to what the program approved of it; without a permit nothing of it may leave. */
export type EnvelopeGate = (envelope: Envelope) => Permit | undefined;

/**
 * A loose view of the library's envelope items: the payload stays unknown until it has been
 * checked.
 */
type Item = readonly [header: { readonly type: string }, payload: unknown];

/**
 * Byte arrays are objects as well, but they are attachment contents and are not looked up as
 * reports.
 */
const isObject = (value: unknown): value is object =>
  typeof value === "object" && value !== null && !(value instanceof Uint8Array);

export function createEnvelopeGate(options: GateOptions): EnvelopeGate {
  return (envelope) => {
    const items = envelope[1] as readonly Item[];
    let approval: Approval | undefined;
    // The search stores the approval as it goes and stops at the first hit. Since take gives an
    // approval once, it must not be called again for the same payload; items behind the hit are
    // not asked about.
    const approved = items.find(([, payload]) => {
      approval = isObject(payload) ? options.take(payload) : undefined;
      return approval !== undefined;
    });
    if (!approved || !approval) return undefined;
    const [{ type }, payload] = approved;
    const { permit, attachments } = approval;
    // An approval for one kind does not carry an item of another, even if the payload is the
    // approved one.
    if (type !== permit.kind) return undefined;

    // Made from nothing, so whatever else the incoming header held does not leave.
    const header = { sent_at: new Date().toISOString(), dsn: options.dsn() };
    if (permit.kind === "session") {
      // One foreign item refuses the whole envelope. Of several sessions, just the approved one is
      // kept.
      if (items.some(([item]) => item.type !== "session")) return undefined;
      rewrite(envelope, header, [[{ type: "session" }, payload]]);
      return permit;
    }
    // While tracing is off a transaction does not count as a report, so its envelope has none and
    // is refused below.
    const reports = items.filter((item) => isReport(item, options.hasTracing()));
    const { sdk, sdkProcessingMetadata, ...event } = payload as Event;
    // Error events carry no type in their payload, unlike feedback and transactions, so undefined
    // is what an "event" permit expects.
    const expectedType = permit.kind === "event" ? undefined : permit.kind;
    const isExpected = reports.length === 1 && event.type === expectedType;
    const { event_id } = envelope[0] as { readonly event_id?: string };
    // The id must exist and equal the one in the header. This also stops the id-less event that a
    // scrubber returns for something it refuses.
    if (!isExpected || event.event_id === undefined || event.event_id !== event_id) return undefined;
    rewrite(envelope, { event_id, ...header }, [
      [{ type: permit.kind }, event],
      ...safeAttachments(items, attachments, options),
    ]);
    return permit;
  };
}

const isReport = ([{ type }]: Item, hasTracing: boolean): boolean =>
  type === "event" || type === "feedback" || (type === "transaction" && hasTracing);

/**
 * Changes the tuple itself, so the caller goes on with the same envelope and finds the new content
 * in it.
 */
function rewrite(envelope: Envelope, header: object, items: readonly (readonly [object, unknown])[]): void {
  envelope[0] = header as Envelope[0];
  envelope[1] = items as unknown as Envelope[1];
}

// Attachments

const bytesOf = (data: string | Uint8Array): Uint8Array =>
  typeof data === "string" ? new TextEncoder().encode(data) : data;

const isSame = (one: Uint8Array, other: Uint8Array): boolean => Buffer.compare(one, other) === 0;

/** Only what was registered with the event leaves with it, scrubbed. */
function safeAttachments(
  items: readonly Item[],
  registered: readonly Attachment[],
  options: GateOptions,
): readonly EnvelopeItem[] {
  // Both forms are prepared because the envelope may hold an attachment either as registered or
  // already scrubbed. In both cases the scrubbed form is what leaves.
  const unused = registered.map((attachment) => ({
    attachment,
    original: bytesOf(attachment.data),
    safe: bytesOf(safeData(attachment, options)),
  }));
  return items.flatMap(([header, payload]): EnvelopeItem[] => {
    if (header.type !== "attachment" || !(typeof payload === "string" || payload instanceof Uint8Array))
      return [];
    const { filename, content_type } = header as AttachmentItem[0];
    const bytes = bytesOf(payload);
    const position = unused.findIndex(
      ({ attachment, original, safe }) =>
        attachment.filename === filename &&
        attachment.contentType === content_type &&
        (isSame(bytes, original) || isSame(bytes, safe)),
    );
    // A match is used up. With one registered file and two equal items, the second finds nothing
    // and is dropped.
    const [found] = position < 0 ? [] : unused.splice(position, 1);
    if (!found) return [];
    // The length is counted again in bytes, since scrubbing can change the size and the service
    // reads the payload by it.
    const safeHeader = {
      type: "attachment" as const,
      filename: options.scrubText(filename),
      ...(content_type !== undefined && { content_type }),
      length: found.safe.length,
    };
    return [[safeHeader, found.safe]];
  });
}

/**
 * Takes "application/json" alone or followed by parameters, but not a longer type such as
 * "application/jsonl".
 */
const TEXT_TYPE = /^(?:text\/|application\/json(?:;|$))/;

function safeData(
  { data, contentType = "" }: Attachment,
  { scrubText, scrubEvent }: GateOptions,
): string | Uint8Array {
  // Bytes of a type that is not text pass unchanged; a string is scrubbed whatever its type says.
  if (typeof data !== "string" && !TEXT_TYPE.test(contentType)) return data;
  const text = typeof data === "string" ? data : new TextDecoder().decode(data);
  if (contentType !== "application/json") return scrubText(text);
  try {
    // The parsed content is wrapped as an event's extra so that the event scrubber can walk it by
    // structure, then taken out again.
    const { extra } = scrubEvent({ extra: { attachment: JSON.parse(text) } });
    return JSON.stringify(extra?.attachment);
  } catch {
    // No JSON after all.
    return scrubText(text);
  }
}

// Performance traces

/** Decides about a transaction: none when the consent that it was made under is gone. */
export async function transactionPermit(
  authorize: typeof takeTraceSpan,
  isAllowed: () => boolean,
  event: Event,
): Promise<Permit | undefined> {
  // Asking removes the trace from the bookkeeping and may reserve a place for it, so ask once per
  // event. Null refuses, undefined means no candidate was recorded, and a candidate ties the
  // permit to its consent for as long as the report waits.
  const trace = await authorize(event);
  if (trace === null) return undefined;
  if (trace === undefined) return { kind: "transaction", allowed: isAllowed };
  return { kind: "transaction", allowed: () => isAllowed() && trace.live(), volatile: true, trace };
}

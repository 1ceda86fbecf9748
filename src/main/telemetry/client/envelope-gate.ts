import type { Envelope, Event } from "@sentry/core";
import type { SafeAttachment } from "./attachments";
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
  /** Takes the report in the service's place: the person only looks at what it would carry. */
  readonly withhold?: ((envelope: Envelope) => void) | undefined;
  /** The consent under which a transaction leaves. */
  readonly trace?: TraceCandidate;
}

export interface Approval {
  readonly permit: Permit;
  readonly attachments: readonly SafeAttachment[];
}

interface GateOptions {
  /** What was approved of an envelope's payload; gives it once. */
  readonly take: (payload: object) => Approval | undefined;
  readonly dsn: () => string;
}

/** Rewrites an envelope to what the program approved of it; without a permit nothing of it may leave. */
export type EnvelopeGate = (envelope: Envelope) => Permit | undefined;

type Item = readonly [header: { readonly type: string }, payload: unknown];

const isObject = (value: unknown): value is object =>
  typeof value === "object" && value !== null && !(value instanceof Uint8Array);

export function createEnvelopeGate(options: GateOptions): EnvelopeGate {
  return (envelope) => {
    const items = envelope[1] as readonly Item[];
    let approval: Approval | undefined;
    const approved = items.find(([, payload]) => {
      approval = isObject(payload) ? options.take(payload) : undefined;
      return approval !== undefined;
    });
    if (!approved || !approval) return undefined;
    const [{ type }, payload] = approved;
    const { permit, attachments } = approval;
    if (type !== permit.kind) return undefined;

    const header = { sent_at: new Date().toISOString(), dsn: options.dsn() };
    if (permit.kind === "session") {
      if (items.some(([item]) => item.type !== "session")) return undefined;
      rewrite(envelope, header, [[{ type: "session" }, payload]]);
      return permit;
    }
    const reports = items.filter(isReport);
    const { sdk, sdkProcessingMetadata, ...event } = payload as Event;
    const expectedType = permit.kind === "event" ? undefined : permit.kind;
    const isExpected = reports.length === 1 && event.type === expectedType;
    const { event_id } = envelope[0] as { readonly event_id?: string };
    if (!isExpected || event.event_id === undefined || event.event_id !== event_id) return undefined;
    rewrite(envelope, { event_id, ...header }, [
      [{ type: permit.kind }, event],
      ...items.flatMap((item) => approvedAttachment(item, attachments)),
    ]);
    return permit;
  };
}

const isReport = ([{ type }]: Item): boolean =>
  type === "event" || type === "feedback" || type === "transaction";

function rewrite(envelope: Envelope, header: object, items: readonly (readonly [object, unknown])[]): void {
  envelope[0] = header as Envelope[0];
  envelope[1] = items as unknown as Envelope[1];
}

/** Only the very bytes that were approved with the event leave with it. */
function approvedAttachment([, payload]: Item, attachments: readonly SafeAttachment[]): readonly Item[] {
  const found = attachments.find(({ data }) => data === payload);
  if (!found) return [];
  const { filename, contentType: content_type, data } = found;
  return [[{ type: "attachment", filename, content_type, length: data.length } as Item[0], data]];
}

// Performance traces

/** Decides about a transaction: none when the consent that it was made under is gone. */
export async function transactionPermit(
  authorize: typeof takeTraceSpan,
  isAllowed: () => boolean,
  event: Event,
): Promise<Permit | undefined> {
  const trace = await authorize(event);
  if (trace === null) return undefined;
  if (trace === undefined) return { kind: "transaction", allowed: isAllowed };
  return { kind: "transaction", allowed: () => isAllowed() && trace.live(), volatile: true, trace };
}

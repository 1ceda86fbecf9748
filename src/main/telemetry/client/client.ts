/*
 * Builds the Sentry client of the main process and decides, event by event, what may leave and in
 * which form. A report passes from sendSentryEvent through the library into processEvent, which
 * checks consent and files an approval under the library's hint; approveEvent then scrubs the
 * finished event and moves the approval to that very object, where the envelope gate looks for it.
 * Sessions file theirs directly under the written payload. configureSentryRuntime must come first,
 * since without a policy no client starts and consent counts as refused.
 */
import { randomUUID } from "node:crypto";
import { redactText } from "@mivo/shared/redaction/report-redact";
import {
  type Attachment,
  addBreadcrumb,
  type Breadcrumb,
  type Client,
  captureFeedback,
  createStackParser,
  type Event,
  type EventHint,
  getCurrentScope,
  linkedErrorsIntegration,
  makeSession,
  type SerializedSession,
  type Session,
  setCurrentClient,
} from "@sentry/core";
import { nodeStackLineParser, ServerRuntimeClient } from "@sentry/core/server";
import { z } from "zod";
import type { HostNetwork } from "../../host";
import { classifyResourceFailure } from "../../process/errors";
import { setLogRecordSink } from "../../process/log";
import { mapInPieces } from "../pieces";
import { fitEvent } from "../report-budget";
import { scrubAttachment } from "./attachments";
import {
  type Approval,
  createEnvelopeGate,
  type Permit,
  type ReportKind,
  transactionPermit,
} from "./envelope-gate";
import { createOutboxTransport } from "./outbox";
import {
  type ContactScrub,
  installEventContextFilter,
  LONGEST_SECRET,
  MAIN_OPTIONS,
  rememberEnvironmentSecrets,
  scrubBreadcrumb,
  scrubReportValue,
  scrubSentryEvent,
  type TextScrub,
} from "./privacy";
import { takeTraceSpan, traceSampleRate } from "./traces";
import type { TransactionScrub } from "./transaction-privacy";

// The crash-report client. The library below it knows how to build and carry events; here stands what may leave.
// It reports what the program gives it and the causes of that, and nothing it finds by itself.

/** What the person's consent and the build allow, asked anew each time. */
interface SentryRuntimePolicy {
  readonly dsn: string;
  readonly release: string;
  readonly environment: string;
  readonly dist?: string;
  /**
   * Asked here for transactions only, and together with crashAllowed.
   */
  readonly policyAllows: () => boolean;
  /**
   * Governs feedback that came in through sendSentryEvent.
   */
  readonly reportAllowed: () => boolean;
  readonly crashAllowed: () => boolean;
  /** Whether one more event that nobody registered fits into the hour. */
  readonly admit: (event: Event) => boolean;
  readonly redact: ContactScrub;
  readonly redactBreadcrumb: TextScrub;
  readonly scrubTransaction: TransactionScrub;
}

interface SentryClientOptions {
  readonly fetch: HostNetwork["fetch"];
  /** Where reports wait while the service cannot be reached. */
  readonly outboxFolder: string;
  /** All reports leave through this address. */
  readonly tunnel: string;
  /** Completes an event, or gives nothing to drop it. */
  readonly identify: (event: Event) => Promise<Event | undefined>;
}

export interface SentrySession {
  readonly end: (status: "exited" | "crashed") => Promise<void>;
}

/** How one event leaves: not kept for later where it is volatile, and not at all where it is withheld. */
export type Delivery = Pick<Permit, "volatile" | "withhold">;

export interface SentryClient {
  /** Decides about everything from now on. */
  readonly configureSentryRuntime: (policy: SentryRuntimePolicy) => void;
  /** Starts the client once; false while there is nothing to send to. */
  readonly startSentryClient: (isTelemetryOff: boolean) => boolean;
  readonly getSentryClient: () => Client | undefined;
  /** Sends one event; true once the service has acknowledged it. */
  readonly sendSentryEvent: (
    event: Event,
    allowed: () => boolean,
    attachments?: readonly Attachment[],
    delivery?: Delivery,
  ) => Promise<boolean>;
  /** Takes an event that the program did not build itself: an uncaught error, or what a page reports. */
  readonly captureForeignEvent: (event: Event) => void;
  readonly captureUncaught: (error: unknown, mechanism: string) => void;
  readonly startSentrySession: (userId: string, allowed: () => boolean) => SentrySession;
  /** Waits until what was captured has left, at most that long. */
  readonly flush: (timeoutMs: number) => Promise<void>;
}

interface Registration {
  readonly id: string;
  readonly allowed: () => boolean;
  readonly expiresAt: number;
  readonly attachments: readonly Attachment[];
  readonly delivery: Delivery;
  /** By which the library's hint leads back here. */
  readonly captureData: object;
  isAcknowledged: boolean;
}

/**
 * Fifteen minutes. Expired entries go when the next event is registered, not by a timer.
 */
const REGISTRATION_MS = 900_000;
const MAX_REGISTRATIONS = 256;
const MAX_BREADCRUMBS = 100;
/** A page may write whole documents to its console. */
const LOG_BREADCRUMB_LIMIT = 2000;
const FLUSH_MS = 2000;
const ATTACHMENT_FLUSH_MS = 15_000;

/**
 * Typed as unknown so that includes accepts a level that is undefined; such an event stays
 * reportable.
 */
const UNREPORTED_LEVELS: readonly unknown[] = ["info", "debug", "log"];

const FeedbackSchema = z.object({
  message: z.string(),
  contact_email: z.string().optional(),
  name: z.string().optional(),
});

/**
 * Gives 32 hexadecimal digits without hyphens, the form of Sentry's event ids.
 */
const eventId = () => randomUUID().replaceAll("-", "");

export function createSentryClient(options: SentryClientOptions): SentryClient {
  let policy: SentryRuntimePolicy | undefined;
  let client: ServerRuntimeClient | undefined;
  // Iterates in order of insertion, by which registerSentryEvent finds the oldest.
  const registrations = new Map<string, Registration>();
  // The link by which processEvent finds a registration: the captureData object travels in the
  // hint, and the entry lasts as long as that object can be reached.
  const byCaptureData = new WeakMap<object, Registration>();
  /** Breadcrumbs that need no further scrub. */
  const scrubbed = new WeakSet<Breadcrumb>();
  /** What was approved, by the library's hint and then by the payload that goes into the envelope. */
  const approvals = new WeakMap<object, Approval>();

  // Reading removes the entry, so one approval covers one passage: approveEvent takes it by the
  // hint and files it again by the event, and the gate takes it by the payload.
  const takeApproval = (key: object): Approval | undefined => {
    const approval = approvals.get(key);
    approvals.delete(key);
    return approval;
  };
  const crashAllowed = () => policy?.crashAllowed() ?? false;
  const isTracingAllowed = () => (policy?.policyAllows() ?? false) && crashAllowed();
  const isKindAllowed = (kind: ReportKind): boolean => {
    if (kind === "feedback") return policy?.reportAllowed() ?? false;
    return kind === "transaction" ? isTracingAllowed() : crashAllowed();
  };
  // Until a policy is set, the shared redactText does the work, so breadcrumbs are scrubbed in
  // either case.
  const redactBreadcrumb: TextScrub = (text) => policy?.redactBreadcrumb(text) ?? redactText(text, "");
  const scrubEvent = (event: Event): Event =>
    scrubSentryEvent(event, policy?.redact ?? ((text, email) => redactText(text, "", email)), MAIN_OPTIONS);
  const sanitizeSentryBreadcrumb = (breadcrumb: Breadcrumb) => scrubBreadcrumb(breadcrumb, redactBreadcrumb);

  // What happens to an event, in this order

  const processTransaction = async (event: Event, hint: EventHint): Promise<Event | null> => {
    // Consent is asked on both sides of identify, since it can be withdrawn while that is awaited.
    if (!isTracingAllowed()) return null;
    const identified = await options.identify(event);
    if (!identified || !isTracingAllowed()) return null;
    const permit = await transactionPermit(takeTraceSpan, isTracingAllowed, identified);
    if (!permit) return null;
    // Without this entry approveEvent has nothing to move to the event, and the gate refuses the
    // envelope.
    approvals.set(hint, { permit, attachments: [] });
    return identified;
  };

  const processEvent = async (event: Event, hint: EventHint): Promise<Event | null> => {
    if (event.type === "transaction") return processTransaction(event, hint);
    const isFeedback = event.type === "feedback";
    // Error events carry no type, so with feedback and transactions set aside, a type means some
    // other kind, which is dropped. Feedback skips the test of the level.
    if (!isFeedback && (event.type !== undefined || UNREPORTED_LEVELS.includes(event.level))) return null;
    const registration = hint.data && byCaptureData.get(hint.data);
    // Resource failures are dropped only where nobody registered the event; what came through
    // sendSentryEvent goes on.
    if (!registration && classifyResourceFailure(hint.originalException)) return null;

    // Feedback that nobody registered falls under the rule for crashes, not under the one for
    // reports.
    const kind = isFeedback && registration ? "feedback" : "event";
    // Goes into the permit as a function, so that the question is put afresh at the envelope and
    // before each attempt to send.
    const allowed = () => (registration?.allowed() ?? true) && isKindAllowed(kind);
    // The order matters: admit is not asked about an event that consent refuses, nor about a
    // registered one.
    if (!allowed() || !(registration || policy?.admit(event))) return null;
    const identified = await options.identify(event);
    if (!identified || !allowed()) return null;

    // The transport calls this after an answer of success, and sendSentryEvent reads the flag
    // after its flush. A withheld report does not get here, so it counts as not sent.
    const acknowledged = () => {
      if (!registration) return;
      registration.isAcknowledged = true;
      registrations.delete(registration.id);
    };
    const permit: Permit = {
      kind: isFeedback ? "feedback" : "event",
      allowed,
      acknowledged,
      ...registration?.delivery,
    };
    const given: readonly Attachment[] = registration?.attachments ?? [];
    const attachments = await mapInPieces(given, (file) => scrubAttachment(file, redactBreadcrumb));
    // The hint and the approval share these objects because the gate recognises an attachment by
    // the identity of its bytes; a copy of the bytes would be left out of the envelope.
    hint.attachments = attachments;
    approvals.set(hint, { permit, attachments });
    return { ...identified, breadcrumbs: await scrubTrail(identified.breadcrumbs ?? []) };
  };

  // Does the long trail in pieces and remembers each result, so that scrubWhole, which cannot
  // wait, passes over it.
  const scrubTrail = (breadcrumbs: readonly Breadcrumb[]): Promise<Breadcrumb[]> =>
    mapInPieces(breadcrumbs, (breadcrumb) => {
      const safe = scrubReportValue(breadcrumb, redactBreadcrumb) as Breadcrumb;
      scrubbed.add(safe);
      return safe;
    });

  /** Scrubs the very object that goes into the envelope, when nothing can be added to it any more. */
  const approveEvent = (event: Event, hint: EventHint | undefined) => {
    const approval = hint && takeApproval(hint);
    // An event that returns here has no approval under its own object, and the gate stops it.
    if (!approval?.permit.allowed() || !policy) return;
    const { permit } = approval;
    const last =
      permit.kind === "transaction" ? policy.scrubTransaction(event, permit.trace) : scrubWhole(event);
    // The library puts this same object into the envelope, so it is refilled in place. It is
    // emptied first, or fields that the scrub left out would survive.
    for (const key of Object.keys(event)) Reflect.deleteProperty(event, key);
    Object.assign(event, last);
    approvals.set(event, approval);
  };

  // Breadcrumbs are set apart from the rest, because those from scrubTrail are done and only ones
  // added since then need a scrub. The size is fitted last, on the final texts.
  const scrubWhole = ({ breadcrumbs = [], ...event }: Event): Event => {
    const trail = breadcrumbs.map((breadcrumb) =>
      scrubbed.has(breadcrumb) ? breadcrumb : sanitizeSentryBreadcrumb(breadcrumb),
    );
    return fitEvent({ ...scrubEvent(event), ...(trail.length > 0 && { breadcrumbs: trail }) });
  };

  // The values taken from the policy here stay for the client's life; a later policy changes the
  // rules, the scrubbers and the gate's dsn, but not these options. With normalizeDepth at 0 the
  // library does not copy the breadcrumbs, which the lookup in scrubbed by identity relies on.
  const createLibraryClient = ({ dsn, release, environment, dist }: SentryRuntimePolicy) => {
    const gate = createEnvelopeGate({
      take: takeApproval,
      dsn: () => policy?.dsn ?? dsn,
    });
    const { fetch, outboxFolder: folder } = options;
    return new ServerRuntimeClient({
      dsn,
      release,
      environment,
      ...(dist && { dist }),
      tunnel: options.tunnel,
      integrations: [linkedErrorsIntegration()],
      stackParser: createStackParser(nodeStackLineParser()),
      transport: createOutboxTransport({ gate, isAllowed: isKindAllowed, dsn, folder, fetch }),
      // Streamed spans would pass by every check above.
      traceLifecycle: "static",
      tracesSampler: traceSampleRate,
      sendClientReports: false,
      normalizeDepth: 0,
      maxBreadcrumbs: MAX_BREADCRUMBS,
      enhanceFetchErrorMessages: false,
      dataCollection: NOTHING_COLLECTED,
      beforeBreadcrumb(breadcrumb) {
        // Scrubs the whole message before it is cut, so that a secret across the limit is still
        // recognised.
        const { message = "", ...safe } = sanitizeSentryBreadcrumb(breadcrumb);
        return { ...safe, message: message.slice(0, LOG_BREADCRUMB_LIMIT) };
      },
      beforeSend(event, hint) {
        // The library asks this hook about error events, not about feedback or transactions.
        // Consent and level may have changed since processEvent.
        if (crashAllowed() && !UNREPORTED_LEVELS.includes(event.level)) return event;
        approvals.delete(hint);
        return null;
      },
    });
  };

  const startSentryClient = (isTelemetryOff: boolean): boolean => {
    rememberEnvironmentSecrets();
    // Once a client exists, isTelemetryOff no longer matters; whether something leaves is then up
    // to the policy alone.
    if (client) return true;
    if (!policy?.dsn || isTelemetryOff) return false;
    client = createLibraryClient(policy);
    client.addEventProcessor(processEvent);
    client.on("beforeSendEvent", approveEvent);
    // Shortens texts, and half a secret would not be found any more.
    installEventContextFilter(client);
    // Makes this the client that addBreadcrumb and the current scope work with; init then sets up
    // the integrations.
    setCurrentClient(client);
    client.init();
    // The first cut leaves a margin past the limit. A secret that begins at character 1990 would
    // be split at 2000; with the margin it reaches beforeBreadcrumb whole, is scrubbed there, and
    // only then is the text cut to 2000.
    setLogRecordSink((source, level, message) =>
      addBreadcrumb({
        category: "log",
        level,
        message: message.slice(0, LOG_BREADCRUMB_LIMIT + LONGEST_SECRET),
        data: { source },
      }),
    );
    return true;
  };

  const flush = async (timeoutMs: number): Promise<void> => {
    await client?.flush(timeoutMs);
  };

  // What the program gives

  const registerSentryEvent = (
    id: string,
    allowed: () => boolean,
    attachments: readonly Attachment[],
    delivery: Delivery,
  ): Registration => {
    const now = Date.now();
    // Expired entries go first, so that a live one is given up only if the map is still full. With
    // 256 live entries the first goes and the new one makes it 256 again.
    for (const [known, { expiresAt }] of registrations) if (expiresAt <= now) registrations.delete(known);
    const [oldest] = registrations.keys();
    if (oldest !== undefined && registrations.size >= MAX_REGISTRATIONS) registrations.delete(oldest);
    const registration: Registration = {
      id,
      allowed,
      expiresAt: now + REGISTRATION_MS,
      attachments: [...attachments],
      delivery,
      captureData: {},
      isAcknowledged: false,
    };
    registrations.set(id, registration);
    byCaptureData.set(registration.captureData, registration);
    return registration;
  };

  const sendSentryEvent: SentryClient["sendSentryEvent"] = async (
    event,
    allowed,
    attachments = [],
    delivery = {},
  ) => {
    // Starting is tried on each call, so the first report can bring the client up by itself.
    if (!allowed() || !startSentryClient(false) || !client) return false;
    const id = event.event_id ?? eventId();
    const registration = registerSentryEvent(id, allowed, attachments, delivery);
    const hint: EventHint = {
      event_id: id,
      attachments: [...attachments],
      data: registration.captureData,
    };
    // User, tags and contexts of this report are set on a copy, so they do not stick to later
    // events.
    const scope = getCurrentScope().clone();
    scope.setClient(client);
    if (event.type === "feedback") {
      // captureFeedback builds an event of its own from the message, so everything else must
      // travel on the scope. The runtime context is left out.
      const { feedback, runtime: _, ...contexts } = event.contexts ?? {};
      // Throws when the feedback has no text as its message, and the caller's promise is rejected.
      const { message, contact_email: email, name } = FeedbackSchema.parse(feedback);
      const { breadcrumbs = [] } = event;
      scope.setUser(event.user ?? {});
      scope.setTags(event.tags ?? {});
      for (const [context, value] of Object.entries(contexts)) scope.setContext(context, value ?? null);
      // The limit leaves room for what the scope already holds: 30 breadcrumbs of the event give
      // 130, so none of either group pushes another out. They pass by beforeBreadcrumb here and
      // are scrubbed in scrubTrail.
      for (const breadcrumb of breadcrumbs)
        scope.addBreadcrumb(breadcrumb, breadcrumbs.length + MAX_BREADCRUMBS);
      captureFeedback({ message, ...(email && { email }), ...(name && { name }) }, hint, scope);
    } else scope.captureEvent(event, hint);
    // The answer is what is known after this wait. False can also mean that the report still waits
    // and leaves later.
    await flush(attachments.length > 0 ? ATTACHMENT_FLUSH_MS : FLUSH_MS);
    return registration.isAcknowledged;
  };

  const startSentrySession = (userId: string, allowed: () => boolean): SentrySession => {
    // Without a client the caller still gets a session, whose end does nothing.
    if (!startSentryClient(false) || !client || !policy) return { end: async () => {} };
    const { release, environment } = policy;
    let isAllowed = () => allowed() && crashAllowed();
    const session = makeSession({ sid: eventId(), did: userId, release, environment });
    // The library calls toJSON to fill the envelope, so the approval is filed under the object it
    // gets. The permit keeps the function that isAllowed holds at that moment: the one for the
    // start asks live, the one for the end gives the fixed answer.
    session.toJSON = () => {
      const written = writtenSession(session);
      approvals.set(written, { permit: { kind: "session", allowed: isAllowed }, attachments: [] });
      return written;
    };
    client.captureSession(session);
    return {
      async end(status) {
        // The person's word at the end counts, not that of a later moment.
        const wasAllowed = isAllowed();
        isAllowed = () => wasAllowed;
        // Sentry counts in seconds. A clock that was set back would make the duration negative,
        // hence the floor of 0.
        session.timestamp = Date.now() / 1000;
        session.duration = Math.max(session.timestamp - session.started, 0);
        session.status = status;
        if (status === "crashed") session.errors++;
        client?.captureSession(session);
        // A failed flush must not keep the caller from ending.
        await flush(FLUSH_MS).catch(() => {});
      },
    };
  };

  return {
    configureSentryRuntime(next) {
      policy = next;
    },
    startSentryClient,
    getSentryClient: () => client,
    sendSentryEvent,
    // Carries no registration, so processEvent asks admit about it. Before the client has started,
    // nothing happens.
    captureForeignEvent: (event) => void client?.captureEvent(event),
    captureUncaught(error, type) {
      // originalException lets processEvent recognise a resource failure and lets the integration
      // follow the chain of causes.
      client?.captureException(error, { originalException: error, mechanism: { type, handled: false } });
    },
    startSentrySession,
    flush,
  };
}

/**
 * Stands below its use, which works because it is read only when a client is created, after the
 * module has loaded.
 */
const NOTHING_COLLECTED = {
  userInfo: false,
  cookies: false,
  httpHeaders: { request: false, response: false },
  httpBodies: [],
  urlQueryParams: false,
  graphQL: { document: false, variables: false },
  genAI: { inputs: false, outputs: false },
  mcp: { inputs: false, outputs: false },
  databaseQueryData: false,
  queues: false,
  stackFrameVariables: false,
  frameContextLines: 0,
};

/**
 * Takes seconds, as sessions keep them: 1.5 becomes 1970-01-01T00:00:01.500Z.
 */
const isoTime = (seconds: number) => new Date(seconds * 1000).toISOString();

/**
 * Names each field that may leave, so others that a session can hold, such as an IP address or a
 * user agent, stay behind. Each call gives a new object, which serves as the key of its own
 * approval.
 */
const writtenSession = (session: Session): SerializedSession => ({
  sid: session.sid,
  init: session.init,
  started: isoTime(session.started),
  timestamp: isoTime(session.timestamp),
  status: session.status,
  errors: session.errors,
  did: String(session.did),
  ...(session.duration !== undefined && { duration: session.duration }),
  attrs: {
    ...(session.release !== undefined && { release: session.release }),
    ...(session.environment !== undefined && { environment: session.environment }),
  },
});

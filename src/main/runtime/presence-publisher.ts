/*
 * Sends the Runtime a presence message in three stages: get a connection, ask for its health, then
 * post the presence with the start time from the health answer. Health and send are each tried at
 * most twice, under rules of their own. A counter shared by the calls of one publisher lets an
 * older call give up quietly when a newer one has begun. Failures that remain are reported with
 * their stage, and those of the health stage also with measured times.
 */
import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import {
  PRESENCE_HEALTH_MAX_MS,
  type PresenceHealthSchema,
  TransportCauseCodeSchema,
} from "@mivo/shared/report/runtime-failure";
import { isTimeoutError } from "@mivo/shared/runtime/calling/connection-errors";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { z } from "zod";
import { errorCode, isResourceExhausted, type MainReportContext, reportMainError } from "../process/errors";
import { hasConnectionRefused } from "./system-proxy";

export const PRESENCE_PATH = "/app/desktop-presence";
export const PRESENCE_REQUEST_MS = 2000;
export const PRESENCE_RETRY_WAIT_MS = 1000;

const OwnerSchema = z.object({ organization_id: z.string(), user_id: z.string() });

export const DesktopPresenceSchema = z.object({
  /** One for each run of the application. */
  epoch: z.string(),
  sequence: z.int(),
  owner: OwnerSchema.nullable(),
  foreground: z.boolean(),
  /** The Runtime that the message is meant for. */
  runtime_started_at: z.string(),
});
type DesktopPresence = z.infer<typeof DesktopPresenceSchema>;
export type Presence = Omit<DesktopPresence, "runtime_started_at">;

type PresenceHealth = z.infer<typeof PresenceHealthSchema>;

/**
 * Rounds to tenths of a second and keeps the result between zero and the report's maximum, so 149
 * becomes 100, 150 becomes 200 and a negative lateness becomes 0.
 */
const inReport = (ms: number): number =>
  Math.min(Math.max(Math.round(ms / 100) * 100, 0), PRESENCE_HEALTH_MAX_MS);

/** Measures the one or two requests of a health check, for the report of one that failed. */
export function presenceAttemptTiming(
  limitMs: number,
  retryWaitMs: number,
  now: () => number = () => performance.now(),
) {
  // Moves only when a new deadline is set. After a refused connection both attempts share one
  // deadline, so the time of the final failure is counted from the start of the first.
  let deadlineStart = now();
  let first: { readonly timedOut: boolean; readonly elapsed: number } | undefined;
  let wait: number | undefined;
  let secondStart: number | undefined;
  // How long after its limit a timeout was noticed: 2300 ms with a limit of 2000 is 300 late.
  // Other failures count as zero, since no deadline ended them.
  const lateness = (timedOut: boolean, elapsed: number) => (timedOut ? elapsed - limitMs : 0);
  return {
    firstFailed(timedOut: boolean): void {
      first = { timedOut, elapsed: now() - deadlineStart };
    },
    newDeadline(): void {
      deadlineStart = now();
    },
    // The summary takes the planned wait off again, so a pause of 1300 ms where 1000 was planned
    // is reported as 300 late.
    waited(since: number): void {
      wait = now() - since;
    },
    secondStarted(): void {
      secondStart = now();
    },
    /** How the check went that has just failed for good. */
    summary(timedOut: boolean): PresenceHealth {
      const elapsed = now() - deadlineStart;
      // If no first failure was noted, the one that ends the check is itself the first attempt.
      const { timedOut: firstTimedOut, elapsed: firstElapsed } = first ?? { timedOut, elapsed };
      const late = Math.max(lateness(firstTimedOut, firstElapsed), lateness(timedOut, elapsed));
      return {
        first_attempt: firstTimedOut ? "timeout" : "transport",
        retried: secondStart !== undefined,
        first_elapsed_ms: inReport(firstElapsed),
        ...(secondStart !== undefined && { second_elapsed_ms: inReport(now() - secondStart) }),
        deadline_late_ms: inReport(late),
        ...(wait !== undefined && { retry_wait_late_ms: inReport(wait - retryWaitMs) }),
      };
    },
  };
}

type AttemptTiming = ReturnType<typeof presenceAttemptTiming>;

const HealthSchema = z.object({ started_at: z.iso.datetime({ offset: true }) });

interface PublisherServices {
  readonly fetch?: (url: URL, init: RequestInit) => Promise<Response>;
  readonly deadline?: () => AbortSignal;
  readonly report?: (error: unknown, context: MainReportContext) => void;
}

/** Tells the Runtime one presence after the other. A newer one overtakes those that are still on their way. */
export function createPresencePublisher(
  connection: () => Promise<ConnectionResult>,
  {
    fetch: request = fetch,
    deadline: newDeadline = () => AbortSignal.timeout(PRESENCE_REQUEST_MS),
    report = reportMainError,
  }: PublisherServices = {},
): (presence: Presence) => Promise<void> {
  // The number of the newest call. A call that finds it has moved on stops at its next check and
  // reports nothing.
  let latest = 0;

  return async (presence) => {
    latest += 1;
    const mine = latest;
    const isLatest = () => mine === latest;
    let stage: "connection" | "health" | "send" = "connection";
    let deadline: AbortSignal | undefined;
    let timing: AttemptTiming | undefined;

    const connect = async (): Promise<Connection | null> => {
      const result = await untilAborted(connection(), deadline);
      // An error, an empty result and a newer presence all give null, which ends the call without
      // a report.
      return !result || "error" in result || !isLatest() ? null : result;
    };
    // A redirect makes the request fail, so an answer comes from the address that the connection
    // named.
    const send = ({ url, token }: Connection, path: string, init: RequestInit = {}) =>
      request(new URL(path, url), {
        ...init,
        headers: { authorization: `Bearer ${token}`, ...init.headers },
        redirect: "error",
        ...(deadline && { signal: deadline }),
      });

    /** Makes ready for a second health request, if the first failed in a way that may pass. */
    const recover = async (error: unknown, timing: AttemptTiming): Promise<void> => {
      const timedOut = deadline?.aborted === true || isTimeoutError(error);
      // Only a timeout or a refused connection earns a second try. Exhausted resources rule it out
      // even then, and the outer catch drops that error without a report.
      if (isResourceExhausted(error) || !(timedOut || hasConnectionRefused(error))) throw error;
      timing.firstFailed(timedOut);
      // A timeout has used up its deadline, so the second request needs a new one. A refused
      // connection leaves time over: after the wait of 1000 ms, the second request has what
      // remains of the 2000.
      if (timedOut) {
        deadline = newDeadline();
        timing.newDeadline();
      } else {
        const since = performance.now();
        await pauseWithin(deadline, PRESENCE_RETRY_WAIT_MS);
        timing.waited(since);
      }
    };

    try {
      let runtime = await connect();
      if (!runtime) return;
      stage = "health";
      deadline = newDeadline();
      timing = presenceAttemptTiming(PRESENCE_REQUEST_MS, PRESENCE_RETRY_WAIT_MS);
      let health: Response;
      try {
        health = await send(runtime, "/health");
      } catch (error) {
        await recover(error, timing);
        // Asks again instead of reusing the first result, so that the second request goes to the
        // Runtime that is current after the wait.
        runtime = await connect();
        if (!runtime) return;
        timing.secondStarted();
        health = await send(runtime, "/health");
      }
      // An answer that is not ok or lacks a proper start time ends the call quietly. A body that
      // is not JSON throws, and is reported with the site alone.
      const startedAt = health.ok ? HealthSchema.safeParse(await health.json()).data?.started_at : undefined;
      if (startedAt === undefined || !isLatest()) return;

      stage = "send";
      const body: DesktopPresence = { ...presence, runtime_started_at: startedAt };
      const headers = { "content-type": "application/json" };
      const message = { method: "POST", headers, body: JSON.stringify(body) };
      deadline = newDeadline();
      let answer: Response;
      try {
        answer = await send(runtime, PRESENCE_PATH, message);
      } catch (error) {
        // Only a timeout is worth a second post. The first may have arrived all the same, in which
        // case the Runtime gets the same sequence number twice.
        if (!isTimeoutError(error) || !isLatest()) throw error;
        deadline = newDeadline();
        answer = await send(runtime, PRESENCE_PATH, message);
      }
      // The body is not read, and cancelling it frees the connection.
      await answer.body?.cancel();
      // Another Runtime by now, or one that has no use for this.
      if (answer.ok || [404, 409].includes(answer.status) || !isLatest()) return;
      report(new Error("Desktop presence could not reach the Runtime"), {
        site: "main.desktop-presence.send",
      });
    } catch (error) {
      if (!isLatest() || isResourceExhausted(error)) return;
      const timedOut = deadline?.aborted === true || isTimeoutError(error);
      const health = stage === "health" ? timing?.summary(timedOut) : undefined;
      // Once the deadline has fired, its own reason is reported in place of whatever error the
      // request ended with.
      report(deadline?.aborted ? deadline.reason : error, failureContext(stage, error, timedOut, health));
    }
  };
}

function failureContext(
  stage: "connection" | "health" | "send",
  error: unknown,
  timedOut: boolean,
  presenceHealth: PresenceHealth | undefined,
): MainReportContext {
  const site = `main.desktop-presence.${stage}` as const;
  // A failed connection lookup or unreadable JSON is no failure of transport, so the report gets
  // no kind and no cause.
  if (stage === "connection" || error instanceof SyntaxError) return { site };
  const causeCode = timedOut ? undefined : transportCause(error);
  return {
    site,
    failure: { kind: timedOut ? "timeout" : "transport" },
    ...(causeCode && { causeCode }),
    ...(presenceHealth && { presenceHealth }),
  };
}

/** The first code of the error's causes that reports know, or "other" for codes that they do not. */
function transportCause(error: unknown) {
  // Causes without a known code are dropped here, so that an error with no code at all gives
  // undefined and not "other".
  const codes = causeChain(error)
    .map(errorCode)
    .filter((code) => code !== "unknown");
  const known = codes.flatMap((code) => TransportCauseCodeSchema.safeParse(code).data ?? []);
  return known[0] ?? (codes.length > 0 ? "other" : undefined);
}

/** Waits, and fails with the signal's reason when that comes first. */
async function pauseWithin(signal: AbortSignal | undefined, ms: number): Promise<void> {
  // The timer is unreferenced, so a wait does not keep the process alive.
  await untilAborted(new Promise<void>((resolve) => setTimeout(resolve, ms).unref()), signal);
  signal?.throwIfAborted();
}

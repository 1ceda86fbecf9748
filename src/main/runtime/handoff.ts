/*
 * Tells the Runtime where one of this process's private endpoints is, and tries again after set
 * delays until that succeeds, the delays run out or the handoff is cancelled. Each call starts a
 * loop at once; an attempt gets a connection, prepares the body and posts it, in that order.
 * Failures travel as HandoffError, whose context decides how long to wait, whether to look for the
 * Runtime anew and how the failure is reported. Quitting and exhausted resources end the loop
 * without an error.
 */
import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import { isTimeoutError } from "@mivo/shared/runtime/calling/connection-errors";
import { ComputerUseHostSchema, PrivateEndpointAddressSchema } from "@mivo/shared/runtime/private-endpoint";
import { pause } from "@mivo/shared/values/pause";
import type { z } from "zod";
import { isResourceExhausted, type MainReportContext, reportMainError } from "../process/errors";
import { QUITTING_ERROR, startupExitDetail } from "./daemon-connect";
import { createDeadline, type PowerEpoch } from "./deadline";

/** How the Runtime is told of each of this process's private endpoints. */
export const PrivateEndpointHandoffSchema = {
  "/app/model-metadata-host": PrivateEndpointAddressSchema,
  "/app/computer-use-host": ComputerUseHostSchema,
} as const;
type HandoffPath = keyof typeof PrivateEndpointHandoffSchema;
/**
 * Ties each path to its own schema, so a body meant for the other path does not compile.
 */
type HandoffBody<Path extends HandoffPath> = z.infer<(typeof PrivateEndpointHandoffSchema)[Path]>;

/**
 * Limits the POST alone; getting the connection and preparing the body are not timed here.
 */
const ATTEMPT_MS = 2000;
/**
 * The length of the list bounds the attempts: two delays allow three attempts, the four after a
 * wake allow five.
 */
const RETRY_DELAYS_MS = [1000, 2000];
/** After a sleep the network and the Runtime take longer to come back. */
const WAKE_RETRY_DELAYS_MS = [1000, 2000, 4000, 8000];

const UNAVAILABLE = "Runtime unavailable for private endpoint handoff";

/** A failure that knows how it is to be reported. */
export class HandoffError extends Error {
  override readonly name = "HandoffError";
  readonly context: MainReportContext;

  constructor(message: string, context: Partial<MainReportContext> = {}, cause?: unknown) {
    super(message, { cause });
    // A site in the given context replaces the default, because it is spread last.
    this.context = { site: "main.metadata-handoff", ...context };
  }
}

export function reportHandoffFailure(error: unknown, site?: MainReportContext["site"]): void {
  // An error of another kind carries no context and is filed under the broker's site; a site
  // passed by the caller overrides both.
  const context = error instanceof HandoffError ? error.context : { site: "main.metadata-broker" as const };
  reportMainError(error, { ...context, ...(site && { site }) });
}

export interface HandoffOptions {
  /** The connection that was just opened, for the first attempt. */
  readonly openedConnection?: Connection;
  /** Called when no further attempt follows, unless the handoff was cancelled. */
  readonly onSettled?: () => void;
  /** Whether the computer slept or woke since the last handoff was settled. */
  readonly wake?: () => boolean;
}

export interface Handoff {
  /** Fails with the last error when all attempts failed. */
  readonly done: Promise<void>;
  /**
   * Makes done resolve, not fail.
   */
  cancel(): void;
}

type EndpointHandoff = <Path extends HandoffPath>(
  path: Path,
  body: () => Promise<HandoffBody<Path>>,
  rediscover?: () => Promise<ConnectionResult>,
  options?: HandoffOptions,
) => Handoff;

/** Stands for an attempt that ended without success and without a fault. */
const QUIET_END = Symbol("quiet end");

export function createEndpointHandoff(
  connection: () => Promise<ConnectionResult>,
  isQuitting: () => boolean,
  powerEpoch: PowerEpoch,
): EndpointHandoff {
  return (path, body, rediscover, options = {}) => {
    const { openedConnection, onSettled = () => {}, wake = () => false } = options;
    const cancellation = new AbortController();
    // Asked again after each wait, since the application may quit or the caller cancel in the
    // meantime.
    const isOver = () => cancellation.signal.aborted || isQuitting();

    // Gives undefined after a successful post and QUIET_END when nothing more should be tried;
    // whatever it throws may be retried by run.
    const attempt = async (
      connect: () => Promise<ConnectionResult>,
    ): Promise<typeof QUIET_END | undefined> => {
      const result = await connect().catch((cause: unknown) => {
        throw new HandoffError(UNAVAILABLE, { failure: { kind: "transport" } }, cause);
      });
      if (isOver()) return QUIET_END;
      if ("error" in result) {
        if (result.error === QUITTING_ERROR || result.code === "out_of_resources") return QUIET_END;
        // A tool that died before any progress gets no failure kind, which keeps it on the short
        // delays even after a sleep.
        throw new HandoffError(
          UNAVAILABLE,
          startupExitDetail(result) ? { code: "runtime_unreachable" } : { failure: { kind: "transport" } },
        );
      }
      // Prepared only once there is a connection, and anew for each attempt.
      const told = await body().catch((cause: unknown) => {
        const context = { site: "main.metadata-broker" } as const;
        throw new HandoffError("Could not prepare the private metadata endpoint", context, cause);
      });
      if (isOver()) return QUIET_END;
      await post(result, path, told, cancellation.signal, powerEpoch);
      return undefined;
    };

    const run = async () => {
      let connect = openedConnection ? async () => openedConnection : connection;
      let wasOffline = false;
      for (let attempts = 0; ; attempts++) {
        try {
          if ((await attempt(connect)) !== QUIET_END && !cancellation.signal.aborted) onSettled();
          return;
        } catch (error) {
          // More attempts would not help a computer that is out of resources, so this ends without
          // an error too.
          if (isOver() || isResourceExhausted(error)) return;
          const context = error instanceof HandoffError ? error.context : undefined;
          // Stays true once set, so a later error that does not itself look like a sleep can still
          // get the longer delays.
          wasOffline ||= context?.expected === "offline" || wake();
          // Only timeouts and transport failures carry a failure kind. After a wake these wait
          // 1000, 2000, 4000 and 8000 ms and give up at the fifth attempt; an HTTP refusal gives
          // up at the third, where attempts is 2 and the short list has no entry.
          const delays = wasOffline && context?.failure ? WAKE_RETRY_DELAYS_MS : RETRY_DELAYS_MS;
          const delay = delays[attempts];
          if (delay === undefined) {
            onSettled();
            throw error;
          }
          // With either status the later attempts ask rediscover for a connection, as repeating
          // the refused one would not help; other failures keep the current source.
          if (rediscover && (context?.httpStatus === 401 || context?.httpStatus === 410))
            connect = rediscover;
          await pause(delay, cancellation.signal);
          if (isOver()) return;
        }
      }
    };

    const cancelled = new Promise<void>((resolve) =>
      cancellation.signal.addEventListener("abort", () => resolve()),
    );
    // The race lets done end at once on a cancel, even while a connection or body that knows
    // nothing of the signal is still pending.
    return { done: Promise.race([run(), cancelled]), cancel: () => cancellation.abort() };
  };
}

async function post(
  { url, token }: Connection,
  path: string,
  body: unknown,
  cancelled: AbortSignal,
  powerEpoch: PowerEpoch,
): Promise<void> {
  const deadline = createDeadline(powerEpoch, ATTEMPT_MS);
  try {
    // A redirect fails the call instead of being followed, so the token and body go only to the
    // connection's own address. Either signal ends the request: the caller's cancel or the time
    // limit.
    const response = await fetch(new URL(path, url), {
      method: "POST",
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
      body: JSON.stringify(body),
      redirect: "error",
      signal: AbortSignal.any([cancelled, deadline.signal]),
    });
    // The reply's content is not used; cancelling it releases the connection, and the status can
    // still be read.
    await response.body?.cancel();
    const { ok, status: httpStatus } = response;
    if (!ok) throw new HandoffError("Runtime refused private endpoint handoff", { httpStatus });
  } catch (error) {
    // A refusal must keep its httpStatus, which run needs to choose rediscover; wrapped again, it
    // would pass for a transport failure.
    if (error instanceof HandoffError) throw error;
    // The same verdict goes to interrupted, so both agree on what a timeout is. With a limit of
    // 2000 ms, one that fires 7000 ms or more after the start counts as sleep and is marked
    // offline.
    const timedOut = deadline.signal.aborted || isTimeoutError(error);
    throw new HandoffError(
      timedOut ? "Runtime private endpoint handoff timed out" : "Runtime private endpoint handoff failed",
      {
        failure: { kind: timedOut ? "timeout" : "transport" },
        ...(deadline.interrupted(error, timedOut) && { expected: "offline" }),
      },
      error,
    );
  } finally {
    // Runs on every way out, so no timer is left to fire after the request has ended.
    deadline.dispose();
  }
}

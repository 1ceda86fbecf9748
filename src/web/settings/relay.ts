import type { BridgeRequest, RequestArguments, RequestReply } from "@mivo/shared/bridge/requests/define";
import { relayPushes, relayRequests } from "@mivo/shared/bridge/requests/relay";
import type { RelayLoginReply, RelayStatusReply, RuntimePresence } from "@mivo/shared/relay/presence";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useCallback, useEffect, useRef, useState } from "react";
import { askBridge, bridgeOf, followBridge, isUnreadable } from "../device/bridge";

// Whether this computer can be reached from a browser elsewhere, which the main process arranges with the Runtime.

const UNKNOWN: RelayStatusReply = { ok: false };
const FAILED: RelayLoginReply = { ok: false, error: "failed" };

async function callRelayBridge<Request extends BridgeRequest>(
  request: Request,
  fallback: RequestReply<Request>,
  ...payload: RequestArguments<Request>
): Promise<RequestReply<Request>> {
  const bridge = bridgeOf();
  if (!bridge) return fallback;
  try {
    return await askBridge(bridge, request, ...payload);
  } catch (error) {
    if (isUnreadable(error)) reportHandledError(new Error("Invalid relay reply"), { site: "relay.reply" });
    else reportHandledError(error, { site: "relay.request" });
    return fallback;
  }
}

export const pageRelayStatus = (): Promise<RelayStatusReply> =>
  callRelayBridge(relayRequests.relayStatus, UNKNOWN);

/** Answers once the whole sign-in has ended, which the person goes through in their browser. */
export const pageRelayLogin = (): Promise<RelayLoginReply> =>
  callRelayBridge(relayRequests.relayLogin, FAILED);

export const pageRelayLogout = (): Promise<RelayStatusReply> =>
  callRelayBridge(relayRequests.relayLogout, UNKNOWN);

const answerRelayReplacement = (replace: boolean): Promise<RelayLoginReply> =>
  callRelayBridge(relayRequests.relayLogin, FAILED, { replace });

export const onRelayUserCode = (listener: (code: string) => void): (() => void) =>
  followBridge(bridgeOf(), relayPushes.onRelayVerification, (body) => {
    if ("userCode" in body) listener(body.userCode);
  });

const onRelayReplacement = (listener: (runtime: RuntimePresence) => void): (() => void) =>
  followBridge(bridgeOf(), relayPushes.onRelayVerification, (body) => {
    if ("runtime" in body) listener(body.runtime);
  });

interface RelayReplacementQuestion {
  /** The other computer that is reached now; null while nothing is asked. */
  readonly runtime: RuntimePresence | null;
  readonly answer: (replace: boolean) => void;
}

/** The question whether this computer takes another one's place. Left without an answer, it does not. */
export function useRelayReplacement(): RelayReplacementQuestion {
  const [runtime, setRuntime] = useState<RuntimePresence | null>(null);
  const isWaiting = useRef(false);
  const answer = useCallback((replace: boolean) => {
    if (!isWaiting.current) return;
    isWaiting.current = false;
    setRuntime(null);
    void answerRelayReplacement(replace);
  }, []);
  useEffect(() => {
    const stop = onRelayReplacement((asked) => {
      isWaiting.current = true;
      setRuntime(asked);
    });
    return () => {
      stop();
      answer(false);
    };
  }, [answer]);
  return { runtime, answer };
}

/** What tells a computer from the person's others. */
export function remoteRuntimeLabel({ runtime_name, host_name, runtime_id }: RuntimePresence): string {
  if (runtime_name && host_name) return `${runtime_name} (${host_name})`;
  return runtime_name ?? host_name ?? runtime_id;
}

interface RelativeTime {
  readonly relative: string;
  readonly exact: string;
}

const UNITS = [
  { unit: "second", seconds: 1, below: 60 },
  { unit: "minute", seconds: 60, below: 3600 },
  { unit: "hour", seconds: 3600, below: 86_400 },
  { unit: "day", seconds: 86_400, below: Number.POSITIVE_INFINITY },
] as const;

/** How far a moment is from now, and the moment itself; null for what is no time. */
export function relativeTimeOf(
  time: string | undefined,
  locale: string,
  now: number = Date.now(),
): RelativeTime | null {
  const at = Date.parse(time ?? "");
  const distance = (at - now) / 1000;
  const scale = UNITS.find(({ below }) => Math.abs(distance) < below);
  if (!scale) return null;
  return {
    relative: new Intl.RelativeTimeFormat(locale).format(Math.round(distance / scale.seconds), scale.unit),
    exact: new Intl.DateTimeFormat(locale, { dateStyle: "full", timeStyle: "long" }).format(at),
  };
}

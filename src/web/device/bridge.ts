import type { BridgeFeature, Listen, MivoBridge } from "@mivo/shared/bridge/members";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import type {
  BridgePush,
  BridgeRequest,
  RequestArguments,
  RequestReply,
} from "@mivo/shared/bridge/requests/define";
import { reportHandledError } from "@mivo/shared/report/handled";
import { installPowerPage, pagePowerEpoch } from "@mivo/shared/runtime/calling/power-epoch";
import { z } from "zod";
import { takeAnswer } from "./asked-ahead";

declare global {
  interface Window {
    /** Put there by the bridge script before the page's own code runs; absent in a browser. */
    readonly mivo?: MivoBridge;
  }
}

let bridgeSource: MivoBridge | null = null;

/** Makes the whole page use another bridge than the desktop's; null gives the desktop's back. */
export function setBridgeSource(source: MivoBridge | null): void {
  bridgeSource = source;
  pagePowerEpoch();
}

/**
 * The given bridge, or else the one that the page uses; null where there is none. A page outside the desktop may
 * have a bridge that lacks members, so ask for each with `?.`.
 */
export function bridgeOf(source: MivoBridge | null = bridgeSource ?? window.mivo ?? null): MivoBridge | null {
  return source;
}

/**
 * Asks the main process and gives what it answers. Fails for an answer that does not fit, see `isUnreadable`, and where
 * the bridge has no such member and the request has an answer.
 */
export async function askBridge<Request extends BridgeRequest>(
  bridge: MivoBridge | null,
  { member, reply }: Request,
  ...payload: RequestArguments<Request>
): Promise<RequestReply<Request>> {
  const ask = bridge?.[member] as ((...payload: readonly unknown[]) => Promise<unknown>) | undefined;
  const known = takeAnswer(member, payload);
  return reply.parse(await (known ?? ask?.(...payload))) as RequestReply<Request>;
}

/** Hears of what the main process tells by itself, until the returned function is called. What does not fit is dropped. */
export function followBridge<Push extends BridgePush>(
  bridge: Partial<MivoBridge> | null,
  { member, body }: Push,
  listener: (body: z.output<Push["body"]>) => void,
): () => void {
  const listen = bridge?.[member] as Listen | undefined;
  const stop = listen?.((pushed) => {
    const read = body.safeParse(pushed);
    if (read.success) listener(read.data as z.output<Push["body"]>);
  });
  return stop ?? (() => {});
}

/** Whether a request failed because its answer does not have the shape that it should have. */
export const isUnreadable = (failure: unknown): boolean => failure instanceof z.ZodError;

/** Whether the bridge says that this build cannot do something. What it says nothing about counts as possible. */
export function featureOff(feature: BridgeFeature, source?: MivoBridge | null): boolean {
  return bridgeOf(source)?.features[feature] === false;
}

/** Whether this is the build that gets features first. */
export const isAlphaBuild = (): boolean => bridgeOf()?.connectorReturnScheme === "mivo-alpha";

/** Lets all code that calls the Runtime notice when the computer sleeps. */
export function watchPower(document: Document): void {
  installPowerPage({
    bridge: () => bridgeOf(),
    isHidden: () => document.visibilityState === "hidden",
    onVisibilityChange(listener) {
      document.addEventListener("visibilitychange", listener);
      return () => document.removeEventListener("visibilitychange", listener);
    },
  });
}

/** The application's version, or null where there is no desktop to ask. */
export async function readAppVersion(source?: MivoBridge | null): Promise<string | null> {
  const bridge = bridgeOf(source);
  if (bridge?.features.health !== true) return null;
  try {
    return await askBridge(bridge, appRequests.appVersion);
  } catch (error) {
    reportHandledError(error, { site: "mivo.app_version" });
    return null;
  }
}

import type { EngineId } from "@mivo/shared/records/product-fields";
import { type SignInEnd, SignInEndSchema } from "@mivo/shared/report/breadcrumbs";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { bridgeOf } from "../../device/bridge";
import { currentRuntime, onRuntimeChange } from "../../stores/current-runtime";
import {
  cancelFollowedLogin,
  engineLoginCancelled,
  engineLoginOutput,
  followEngineLogin,
  forgetPastedCodes,
  takeEngineLoginRestart,
} from "./login-follow";
import { cancelEngineLogin, requestEngine } from "./requests";
import { finishEngineSignIn, logEngineSignInEnd } from "./sign-in-ends";

export interface SignInOptions {
  /** Names this run of the app's command. */
  readonly operationId: string;
  /** Aborting it with a `SignInEnd` ends the sign-in for that reason. */
  readonly controller: AbortController;
  /** The sign-in ends with this connection to the Runtime, which has a part in it. */
  readonly client?: RuntimeCaller | undefined;
}

export type SignInOutcome =
  | { readonly kind: "signedIn"; readonly shown: boolean }
  | { readonly kind: "failed"; readonly end: SignInEnd; readonly shown: boolean }
  | { readonly kind: "cancelled"; readonly end: SignInEnd }
  /** The person wants to begin anew. */
  | { readonly kind: "restart" };

/**
 * Runs the sign-in command of an AI app until it ends or is cancelled. Meanwhile its dialog shows what the command says;
 * `shown` tells whether that came to it.
 */
export async function runEngineSignIn(
  engine: EngineId,
  { operationId, controller, client }: SignInOptions,
): Promise<SignInOutcome> {
  const startedAt = Date.now();
  const { signal } = controller;
  let cancelling: Promise<void> | undefined;
  const cancel = () => {
    cancelFollowedLogin(engine);
    cancelling = cancelEngineLogin(operationId);
  };
  const aborted = (): SignInOutcome => {
    const end = SignInEndSchema.safeParse(signal.reason).data ?? "cancelled";
    logEngineSignInEnd(engine, end, startedAt);
    return takeEngineLoginRestart(engine) ? { kind: "restart" } : { kind: "cancelled", end };
  };
  const endWithConnection = () => {
    if (client && currentRuntime() !== client) controller.abort("reconnected" satisfies SignInEnd);
  };
  endWithConnection();
  if (signal.aborted) return aborted();

  const unfollow = followEngineLogin(engine, bridgeOf(), {
    operationId,
    cancel: () => controller.abort("cancelled" satisfies SignInEnd),
  });
  const unwatch = onRuntimeChange(endWithConnection);
  signal.addEventListener("abort", cancel, { once: true });
  try {
    const result = await requestEngine("login", engine, operationId);
    const isSignedIn = result.ok && result.code === 0;
    if (isSignedIn && engine === "antigravity") forgetPastedCodes();
    await cancelling;
    if (signal.aborted) return aborted();
    const output = engineLoginOutput(engine);
    const shown = output !== undefined;
    if (isSignedIn) return { kind: "signedIn", shown };
    const end = finishEngineSignIn(engine, result, output ?? "", startedAt, engineLoginCancelled(engine));
    return end === "cancelled" ? { kind: "cancelled", end } : { kind: "failed", end, shown };
  } finally {
    unwatch();
    signal.removeEventListener("abort", cancel);
    unfollow();
  }
}

import type {
  HarnessAccountResult,
  HarnessIdentity,
  HarnessMembershipResult,
} from "@mivo/shared/engines/account";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { harnessAccountTools } from "@mivo/shared/runtime/protocol/tools/harness-accounts";
import { featureOff } from "../../device/bridge";
import { hasCurrentAppApi } from "../../stores/connection";
import { currentRuntime } from "../../stores/current-runtime";
import { currentAppScope } from "../../stores/owner-key";
import { endEngineRemoval } from "./removals";

// An AI app on this computer works for a Mivo account once it was added to it, under whatever account of its maker it is
// signed in.

/** The account that asks, and the connection over which it does. */
export interface AccountCaller {
  readonly client: RuntimeCaller;
  readonly scope: string;
}

/** Whether apps can be installed, signed in and added from this page. */
export const engineSetupOn = (): boolean => !featureOff("engineSetup");

/** Null where apps don't belong to accounts: then each is there for everybody. */
export function membershipCaller(): AccountCaller | null {
  const client = currentRuntime();
  const scope = currentAppScope();
  return client && scope !== null && hasCurrentAppApi() && engineSetupOn() ? { client, scope } : null;
}

/** Whether the Runtime can tell under whose account the app is signed in. */
export const hasAppAccount = (engine: EngineId): boolean => engine !== "cursor" && engine !== "vibe";

const { app_harness_account: accountTools, app_harness_membership: membershipTools } = harnessAccountTools;

const argumentsOf = (scope: string, harness: EngineId, operationId: string | undefined) => ({
  app_scope: scope,
  harness,
  ...(operationId !== undefined && { operation_id: operationId }),
});

export async function callHarnessAccount(
  { client, scope }: AccountCaller,
  engine: EngineId,
  action: keyof typeof accountTools,
  operationId?: string,
): Promise<RuntimeCallResult<HarnessAccountResult>> {
  const args = argumentsOf(scope, engine, operationId);
  const answer = await client.call(accountTools[action], args, { harnessAdapter: engine });
  if (action === "finish" && answer.ok && answer.data.status === "unverified")
    reportHandledError(new Error("AI app account verification is unavailable"), {
      site: "runtime.app_harness_account",
      harnessAdapter: engine,
      code: "harness_feature_unavailable",
      failure: { kind: "runtime", runtimeCode: "harness_feature_unavailable" },
      ...(answer.data.identity_check && { accountIdentityCheck: answer.data.identity_check }),
    });
  return answer;
}

export async function callHarnessMembership(
  { client, scope }: AccountCaller,
  engine: EngineId,
  action: keyof typeof membershipTools,
  operationId?: string,
): Promise<RuntimeCallResult<HarnessMembershipResult>> {
  const args = argumentsOf(scope, engine, operationId);
  const answer = await client.call(membershipTools[action], args, { harnessAdapter: engine });
  if (answer.ok && answer.data.status === "added") endEngineRemoval(scope, engine, operationId);
  return answer;
}

/** Names whoever an app works for. */
export function identityLabel(identity: HarnessIdentity | null | undefined): string | null {
  if (!identity) return null;
  return identity.kind === "api_key" ? `${identity.provider} · ${identity.label}` : identity.label;
}

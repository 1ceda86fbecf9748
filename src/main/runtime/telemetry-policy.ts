import { createHash } from "node:crypto";
import { accessSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { DigestSchema } from "@mivo/shared/values/digest";
import { z } from "zod";
import { isMissingFileError, reportMainError } from "../process/errors";
import { isTelemetryOff } from "./environment";

/** Whether the Runtime's telemetry must be off, for each account that has signed in on this computer. */
export const RuntimeTelemetryPolicySchema = z.strictObject({
  last: DigestSchema,
  accounts: z.record(DigestSchema, z.boolean()),
});
type PolicyState = z.infer<typeof RuntimeTelemetryPolicySchema>;

export interface PolicyAccount {
  readonly user_id: string;
  readonly organization_id: string;
}

/** What the policy reads of the account file. */
interface PolicyVault {
  read(): Promise<
    (PolicyAccount & { readonly runtime_telemetry?: { readonly telemetry: boolean } | undefined }) | null
  >;
}

export interface RuntimeTelemetryPolicy {
  /** Whether the Runtime must not send telemetry now. */
  off(): boolean;
  /** Records an account's choice; true when this very call turned telemetry off. */
  update(account: PolicyAccount | null, telemetry: unknown): boolean;
  /** Takes the choice from the account file when the policy does not know the last account's. */
  seedFromVault(vault: PolicyVault): Promise<void>;
}

const report = (error: unknown) => reportMainError(error, { site: "main.account.request" });

const accountKey = ({ user_id, organization_id }: PolicyAccount): string =>
  createHash("sha256")
    .update(JSON.stringify([user_id, organization_id]))
    .digest("hex");

/** Read before any Runtime process starts, so that the very first one already follows it. */
export function createRuntimeTelemetryPolicy(
  userData: string,
  env: NodeJS.ProcessEnv,
): RuntimeTelemetryPolicy {
  const file = join(userData, "runtime-telemetry.json");
  let state = readPolicy(file);
  let written = state;
  // Somebody who signed in before there was a policy stays off until the account service has spoken.
  const hadAccountBefore = state === "absent" && mayExist(join(userData, "account.enc"));

  const choice = (): boolean | undefined =>
    typeof state === "object" ? state.accounts[state.last] : undefined;

  const off = (): boolean => {
    if (isTelemetryOff(env)) return true;
    return choice() ?? (state === "absent" ? hadAccountBefore : true);
  };

  const update = (account: PolicyAccount | null, telemetry: unknown): boolean => {
    if (!account) return false;
    const wasOff = off();
    const last = accountKey(account);
    const isOff = telemetry !== true;
    const accounts = typeof state === "object" ? state.accounts : {};
    if (typeof state !== "object" || state.last !== last || accounts[last] !== isOff)
      state = { last, accounts: { ...accounts, [last]: isOff } };
    if (state !== written && writePolicy(userData, file, state)) written = state;
    return !wasOff && off();
  };

  return {
    off,
    update,
    async seedFromVault(vault) {
      if (choice() !== undefined) return;
      try {
        const account = await vault.read();
        if (account?.runtime_telemetry && choice() === undefined)
          update(account, account.runtime_telemetry.telemetry);
      } catch (error) {
        report(error);
      }
    },
  };
}

function readPolicy(file: string): PolicyState | "absent" | "unreadable" {
  try {
    return RuntimeTelemetryPolicySchema.parse(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    if (isMissingFileError(error)) return "absent";
    report(error);
    return "unreadable";
  }
}

function mayExist(file: string): boolean {
  try {
    accessSync(file);
    return true;
  } catch (error) {
    if (isMissingFileError(error)) return false;
    report(error);
    return true;
  }
}

/** Written before the call returns: the next daemon may start right after it. */
function writePolicy(folder: string, file: string, state: PolicyState): boolean {
  try {
    mkdirSync(folder, { recursive: true });
    return replaceFileSync(file, JSON.stringify(state), { mode: 0o600 });
  } catch (error) {
    report(error);
    return false;
  }
}

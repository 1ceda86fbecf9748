import { hostname } from "node:os";
import { type RelayState, type RuntimePresence, RuntimePresenceSchema } from "@mivo/shared/relay/presence";
import { z } from "zod";
import { hasSecret, readSecret, removeSecret, writeSecret } from "../secrets/secret-files";

const TOKEN = "relay";
/** The application asks for the state while a person looks on. */
const ANSWER_MS = 900;

const HolderSchema = z.object({ runtime: RuntimePresenceSchema.nullable() });
const RegistrationSchema = z.object({ token: z.string().min(1) });
const SelfSchema = z.object({ replaced: z.boolean() });

/** The web address of a relay. */
export const relayOrigin = (url: string): string => new URL(url.replace(/^ws/, "http")).origin;

const call = (origin: string, path: string, token: string, init: RequestInit = {}) =>
  fetch(new URL(path, origin), { ...init, headers: { authorization: `Bearer ${token}` } });

async function readReply<Value>(schema: z.ZodType<Value>, response: Response): Promise<Value> {
  if (!response.ok) throw new Error(`The relay answered with status ${response.status}`);
  return schema.parse(await response.json());
}

/** What this Runtime shows the relay to be let in; null while nobody is signed in. */
export const relaySignIn = (directory: string): string | null => readSecret(directory, TOKEN);

/** Also while the system's keychain keeps it locked up. */
export const hasRelaySignIn = (directory: string): boolean => hasSecret(directory, TOKEN);

/** The Runtime that stands for the account until now, if there is one. */
export const relayHolder = async (origin: string, accessToken: string): Promise<RuntimePresence | null> =>
  (await readReply(HolderSchema, await call(origin, "/relay/runtime", accessToken))).runtime;

/** Makes this Runtime the one that stands for the account, in place of any other. */
export async function registerAtRelay(
  directory: string,
  origin: string,
  accessToken: string,
  runtime_id: string,
): Promise<void> {
  const host_name = hostname().replace(/[^\p{L}\p{N} ._-]/gu, "-") || undefined;
  const body = JSON.stringify({ runtime_id, host_name });
  const response = await call(origin, "/relay/runtime", accessToken, { method: "POST", body });
  writeSecret(directory, TOKEN, (await readReply(RegistrationSchema, response)).token);
}

/** How it stands while no daemon runs, which alone keeps up the connection. */
export async function relayState(directory: string, url: string | null): Promise<RelayState> {
  if (url === null) return "disabled";
  if (!hasRelaySignIn(directory)) return "logged_out";
  const token = relaySignIn(directory);
  if (token === null) return "backoff";
  try {
    const signal = AbortSignal.timeout(ANSWER_MS);
    const response = await call(relayOrigin(url), "/relay/runtime/self", token, { signal });
    if (response.status === 401) return "login_required";
    return (await readReply(SelfSchema, response)).replaced ? "replaced" : "stopped";
  } catch {
    return "backoff";
  }
}

export async function leaveRelay(directory: string, url: string | null): Promise<void> {
  const token = relaySignIn(directory);
  removeSecret(directory, TOKEN);
  // Without an answer the relay still knows this computer, but the computer can no longer speak for the account.
  if (url !== null && token !== null)
    await call(relayOrigin(url), "/relay/runtime/self", token, { method: "DELETE" }).catch(() => undefined);
}

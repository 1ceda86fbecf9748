/*
 * Asks a Runtime over HTTP who it is, with the connection's token, and accepts only a reply of the
 * expected shape. Both exported readers share one request with one repeat; they differ in failure,
 * which `readRuntimeHealth` reports and `isRuntimeAnswering` turns into a silent false.
 */
import type { Connection } from "@mivo/shared/bridge/contract";
import { z } from "zod";
import { reportMainError } from "../process/errors";

const RuntimeHealthSchema = z.object({
  pid: z.int().positive(),
  started_at: z.iso.datetime({ offset: true }),
  telemetry_off: z.boolean().optional(),
});
type RuntimeHealth = z.infer<typeof RuntimeHealthSchema>;

export type Fetch = (url: string, init?: RequestInit) => Promise<Response>;

/**
 * Holds for each attempt, so a Runtime that stays silent costs up to ten seconds.
 */
const TIMEOUT_MS = 5000;

/** Asks the Runtime who it is, twice if need be; null when it does not say. */
export async function readRuntimeHealth(connection: Connection, fetch: Fetch): Promise<RuntimeHealth | null> {
  try {
    return await requestTwice(connection, fetch);
  } catch (error) {
    reportMainError(error, { site: "main.runtime.open" });
    return null;
  }
}

/** Whether the Runtime says who it is when it is asked twice. */
export const isRuntimeAnswering = (connection: Connection, fetch: Fetch): Promise<boolean> =>
  requestTwice(connection, fetch).then(
    () => true,
    () => false,
  );

/**
 * The first failure is dropped whatever it was, a malformed reply included; callers see just the
 * second.
 */
const requestTwice = (connection: Connection, fetch: Fetch): Promise<RuntimeHealth> =>
  requestHealth(connection, fetch).catch(() => requestHealth(connection, fetch));

async function requestHealth({ url, token }: Connection, fetch: Fetch): Promise<RuntimeHealth> {
  const response = await fetch(new URL("/health", url).href, {
    headers: { authorization: `Bearer ${token}` },
    redirect: "error",
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (!response.ok) {
    // Nobody reads this body, so it is cancelled to let go of the connection.
    await response.body?.cancel();
    throw new Error(`Could not read Runtime telemetry status (HTTP ${response.status})`);
  }
  return RuntimeHealthSchema.parse(await response.json());
}

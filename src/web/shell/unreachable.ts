import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";

/** Names why there is no connection, for the screen that says so and for reports. */
export function unreachableCode(failed: Exclude<ConnectionResult, Connection>): string {
  if ("resource" in failed) return [failed.code, failed.resource].join(".");
  return failed.code ?? failed.error;
}

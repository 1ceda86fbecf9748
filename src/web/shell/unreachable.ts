import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";

type Resource = "disk" | "memory";

/** Names why there is no connection, for the screen that says so and for reports. */
export function unreachableCode(failed: Exclude<ConnectionResult, Connection>): string {
  if ("resource" in failed) return `${failed.code}.${failed.resource}`;
  return failed.code ?? failed.error;
}

/** What the computer has too little of, where that is the reason. */
export function missingResource(code: string): Resource | null {
  const [, resource] = /^out_of_resources\.(disk|memory)$/.exec(code) ?? [];
  return (resource as Resource | undefined) ?? null;
}

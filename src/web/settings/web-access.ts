import type { RuntimePresence } from "@mivo/shared/relay/presence";

/** What tells a computer from the person's others. */
export function remoteRuntimeLabel({ runtime_name, host_name, runtime_id }: RuntimePresence): string {
  if (runtime_name && host_name) return `${runtime_name} (${host_name})`;
  return runtime_name ?? host_name ?? runtime_id;
}

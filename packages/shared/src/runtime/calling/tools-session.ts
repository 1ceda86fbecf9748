import { z } from "zod";
import { reportHandledError } from "../../report/handled";
import { isOfflineError } from "./call-failure";
import type { ToolLister } from "./history-provenance";

/** Whether a request belongs to a session that the Runtime once opened for this client. */
export function hasMcpSession(request: { readonly headers?: unknown } | undefined): boolean {
  const headers = request?.headers;
  const has = typeof headers === "object" && headers !== null && "has" in headers ? headers.has : undefined;
  return typeof has === "function" && has.call(headers, "mcp-session-id") === true;
}

const ToolNamesSchema = z.object({ tools: z.array(z.object({ name: z.string() })) });

/** Whether the Runtime is too old to keep the application's records. False where that cannot be told. */
export async function runtimeLacksRecordTools(caller: ToolLister | undefined): Promise<boolean> {
  if (caller?.listTools === undefined) return false;
  try {
    const { tools } = ToolNamesSchema.parse(await caller.listTools());
    return tools.every(({ name }) => name !== "records_list");
  } catch (error) {
    const expected = isOfflineError(error) ? { expected: "offline" as const } : {};
    reportHandledError(error, { site: "runtime.record-tools", ...expected });
    return false;
  }
}

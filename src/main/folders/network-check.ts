import { isUnsafeWindowsPath } from "@mivo/shared/bridge/local-path";
import { callRuntimeTool } from "@mivo/shared/runtime/calling/call";
import { z } from "zod";
import type { RuntimeTools } from "../runtime/client";

const ReplySchema = z.object({ network: z.boolean() });

/** Tells whether a folder lies on another computer. Each path is looked up once; what nobody knows counts as local. */
export function createNetworkFolderCheck(
  tools: RuntimeTools,
  platform: NodeJS.Platform = process.platform,
): (path: string) => Promise<boolean> {
  const answers = new Map<string, Promise<boolean>>();
  const ask = async (folder: string) => {
    const args = { action: "network_folder", folder };
    const result = await callRuntimeTool(tools, "runtime_admin", args, ReplySchema);
    return result.ok && result.data.network;
  };
  return async (path) => {
    if (isUnsafeWindowsPath(path, platform)) return true;
    const answer = answers.get(path) ?? ask(path);
    answers.set(path, answer);
    return answer;
  };
}

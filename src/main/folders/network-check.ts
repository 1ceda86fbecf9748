import { isUnsafeWindowsPath } from "@mivo/shared/bridge/local-path";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";

/** Tells whether a folder lies on another computer. Each path is looked up once; what nobody knows counts as local. */
export function createNetworkFolderCheck(tools: RuntimeCaller): (path: string) => Promise<boolean> {
  const answers = new Map<string, Promise<boolean>>();
  const ask = async (folder: string) => {
    const result = await tools.call(folderTools.runtime_admin.network_folder, { folder });
    return result.ok && result.data.network;
  };
  return async (path) => {
    if (isUnsafeWindowsPath(path, process.platform)) return true;
    const answer = answers.get(path) ?? ask(path);
    answers.set(path, answer);
    return answer;
  };
}

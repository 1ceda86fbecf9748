import { isOwnedBy } from "../../records/owner-scope";
import type { ToolArguments } from "./history-provenance";
import { runtimePort } from "./port";

/** The tools that act for the signed-in account. */
const SCOPED_TOOLS: ReadonlySet<string> = new Set([
  "spawn",
  "resume",
  "send",
  "continue_session",
  "list_harnesses",
  "list_supported_models",
  "model_picks_set",
  "app_harness_usage",
  "chat_list",
  "chat_search",
  "chat_read",
  "app_guide",
  "app_change_chat",
  "attachment_upload",
  "attachment_read",
  "attachment_selection",
]);

/** These depend on the AI apps that the account selected in its settings. */
const SELECTION_TOOLS = ["list_harnesses", "list_supported_models", "model_picks_set", "app_harness_usage"];
/** These need the account beside the session that they name. */
const CHAT_TOOLS = ["chat_list", "chat_search", "chat_read", "app_guide"];

/** The `app_scope` that tells the Runtime for which account a call is made, or an empty record. */
export function appScopeArgument(tool: string, args: ToolArguments): { readonly app_scope?: string } {
  const account = runtimePort().account();
  if (account === null || !SCOPED_TOOLS.has(tool) || isScopedOtherwise(tool, args)) return {};
  if (SELECTION_TOOLS.includes(tool) && !isOwnedBy(runtimePort().settings(), account)) return {};
  return { app_scope: JSON.stringify([account.organization_id, account.user_id, "local"]) };
}

function isScopedOtherwise(tool: string, args: ToolArguments): boolean {
  if (tool.startsWith("attachment_") && args.app_scope !== undefined) return true;
  if (tool === "send" && args.message === undefined) return true;
  if (tool === "continue_session" && ["read", "cancel", "abandon"].includes(String(args.action))) return true;
  const namesSession = args.session_id !== undefined || args.continue_from !== undefined;
  return namesSession && !CHAT_TOOLS.includes(tool);
}

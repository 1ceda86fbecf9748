import { appScopeOf, isOwnedBy } from "../../records/owner-scope";
import type { ToolTraits } from "../protocol/tools/define";
import type { ToolArguments } from "./history-provenance";
import { runtimePort } from "./port";

/** The `app_scope` that tells the Runtime for which account a call is made, or an empty record. */
export function appScopeArgument(
  { accountScope }: ToolTraits,
  args: ToolArguments,
): { readonly app_scope?: string } {
  const account = runtimePort().account();
  if (account === null || accountScope === undefined || args.app_scope !== undefined) return {};
  const namesSession = args.session_id !== undefined || args.continue_from !== undefined;
  if (namesSession && accountScope !== "always") return {};
  if (accountScope === "selection" && !isOwnedBy(runtimePort().settings(), account)) return {};
  return { app_scope: appScopeOf(account) };
}

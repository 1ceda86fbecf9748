import { afterEach, expect, it } from "vitest";
import { chatTools } from "../protocol/tools/chats";
import { harnessTools } from "../protocol/tools/harnesses";
import { sessionTools } from "../protocol/tools/sessions";
import { appScopeArgument } from "./app-scope";
import { installRuntimePort } from "./port";

const TOOLS = { ...sessionTools, ...chatTools, ...harnessTools };
const account = { organization_id: "acme", user_id: "mia" };
const scoped = { app_scope: '["acme","mia","local"]' };
afterEach(() => installRuntimePort({}));

it.each<
  [tool: Exclude<keyof typeof TOOLS, "runtime_admin">, args: Record<string, unknown>, isScoped: boolean]
>([
  ["spawn", { prompt: "Hi" }, true],
  ["spawn", { continue_from: "s" }, false],
  ["status", {}, false],
  ["send", { session_id: "s", message: "Hi" }, false],
  ["chat_read", { session_id: "s" }, true],
  ["resume", { session_id: "s" }, false],
  ["spawn", { app_scope: "[]" }, false],
  ["list_harnesses", {}, true],
])("%s with %o acts for the account: %s", (name, args, isScoped) => {
  const tool = TOOLS[name];
  installRuntimePort({ account: () => account, settings: () => account });
  expect(appScopeArgument(tool, args)).toEqual(isScoped ? scoped : {});
  installRuntimePort({});
  expect(appScopeArgument(tool, args)).toEqual({});
});

it("leaves the choice of AI apps alone while another person's settings are loaded", () => {
  installRuntimePort({ account: () => account, settings: () => ({ ...account, user_id: "noa" }) });
  expect(appScopeArgument(TOOLS.list_harnesses, {})).toEqual({});
  expect(appScopeArgument(TOOLS.spawn, {})).toEqual(scoped);
});

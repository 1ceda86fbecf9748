import { afterEach, expect, it } from "vitest";
import { appScopeArgument } from "./app-scope";
import { installRuntimePort } from "./port";

const account = { organization_id: "acme", user_id: "mia" };
const scoped = { app_scope: '["acme","mia","local"]' };
afterEach(() => installRuntimePort({}));

it.each<[tool: string, args: Record<string, unknown>, isScoped: boolean]>([
  ["spawn", { prompt: "Hi" }, true],
  ["spawn", { continue_from: "s" }, false],
  ["status", {}, false],
  ["send", { message: "Hi" }, true],
  ["send", { permission_reply: {} }, false],
  ["continue_session", { action: "read" }, false],
  ["continue_session", { action: "start" }, true],
  ["chat_read", { session_id: "s" }, true],
  ["resume", { session_id: "s" }, false],
  ["attachment_read", { app_scope: "[]" }, false],
  ["list_harnesses", {}, true],
])("%s with %o acts for the account: %s", (tool, args, isScoped) => {
  installRuntimePort({ account: () => account, settings: () => account });
  expect(appScopeArgument(tool, args)).toEqual(isScoped ? scoped : {});
  installRuntimePort({});
  expect(appScopeArgument(tool, args)).toEqual({});
});

it("leaves the choice of AI apps alone while another person's settings are loaded", () => {
  installRuntimePort({ account: () => account, settings: () => ({ ...account, user_id: "noa" }) });
  expect(appScopeArgument("list_harnesses", {})).toEqual({});
  expect(appScopeArgument("spawn", {})).toEqual(scoped);
});

import { expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import {
  ConnectorClipboardRequestSchema,
  ProjectSecretNameSchema,
  ProjectSecretsProtocolSchema,
  ProjectSecretsReplySchema,
  ProjectSecretsRequestSchema,
} from "./credentials";
import { RegistryEntrySchema, RegistryPageSchema } from "./registry";
import { ConnectorChatSetup, RegistrySetupStatusSchema } from "./setup";

const header = { name: "Authorization", secret: true, required: true, value_template: "Bearer {key}" };
const hosted = { type: "http", url: "https://example.org/mcp", needs_address: false, headers: [header] };
const local = { type: "stdio", registry: "npm", package: "@mia/mail", key: { name: "MAIL_KEY" } };
const entry = {
  id: "mail",
  name: "Mail",
  description: "",
  publisher: { kind: "domain", name: "example.org" },
  avatar: null,
  needs_key: true,
  transport: hosted,
};
const failure = { cause: { kind: "blocked", hosts: ["example.org"] } };
const connector = { kind: "add_registry", account_version: 1, registry_id: "mail", name: "Mail" };

it.each([
  ["catalog page", RegistryPageSchema, { entries: [entry], next_cursor: null }, "refused"],
  ["local package", RegistryEntrySchema, { ...entry, transport: local }, "refused"],
  ["setup", RegistrySetupStatusSchema, { state: "setup_failed", failure }, "refused"],
  ["chat setup", ConnectorChatSetup, { runtime: "uv", state: "failed", failure }, "refused"],
  ["secret request", ProjectSecretsRequestSchema, { action: "list", projectId: "p" }, "refused"],
  ["secret reply", ProjectSecretsReplySchema, { ok: true, names: ["A"] }, "dropped"],
  [
    "clipboard",
    ConnectorClipboardRequestSchema,
    { kind: "save", source: "clipboard", target: { mode: "key", name: "KEY" }, connector },
    "refused",
  ],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fate) => {
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set([fate]));
});

const withHeader = (change: object) => ({ transport: { ...hosted, headers: [{ ...header, ...change }] } });

it.each([
  ["a picture from elsewhere", { avatar: "https://example.org/a.png" }, false],
  ["a picture of its own", { avatar: "data:image/png;base64,AA==" }, true],
  ["a local package with an address", { transport: { ...local, url: null } }, false],
  ["a package that names a path", { transport: { ...local, package: "../mail" } }, false],
  ["a package version that is an option", { transport: { ...local, version: "--global" } }, false],
  ["a fixed header value", withHeader({ default_value: "2024-11-05" }), true],
  ["a header value with a line break", withHeader({ default_value: "a\r\nX-Other: b" }), false],
  ["a header value with a placeholder", withHeader({ default_value: "{team}" }), false],
  ["a header template with more than the key", withHeader({ value_template: "Bearer {key}, x" }), false],
])("knows whether to take a catalog entry with %s", (_name, change, accepted) => {
  expect(RegistryEntrySchema.safeParse({ ...entry, ...change }).success).toBe(accepted);
});

it.each([
  ["_x", true],
  ["A1", true],
  ["MIVO", true],
  ["MIVO_TOKEN", true],
  ["1A", false],
  ["my-key", false],
  ["mivo_log", false],
  ["Mivo_Session_Token", false],
])("lets a project secret be called %s: %s", (name, accepted) => {
  expect(ProjectSecretNameSchema.safeParse(name).success).toBe(accepted);
});

it.each([
  ["pw_", 52, true],
  ["intake_", 52, true],
  ["intake_", 51, false],
  ["intake_", 53, false],
  ["other_", 52, false],
])("commits an intake %s with %s digits: %s", (prefix, digits, accepted) => {
  const commit = { action: "commit", project_id: "p", intake: prefix + "a".repeat(digits) };
  expect(ProjectSecretsProtocolSchema.safeParse(commit).success).toBe(accepted);
});

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { findConnectors } from "./found-connectors";

const saved = (name: string) => `\${${name}}`;

/** As Codex 0.166 says it. */
const TOLD = [
  {
    name: "notes",
    enabled: true,
    transport: {
      type: "stdio",
      command: "notes",
      args: ["--fast"],
      env: { LEVEL: "1" },
      env_vars: ["NOTES_KEY"],
      cwd: null,
    },
    tool_timeout_sec: null,
  },
  {
    name: "off",
    enabled: false,
    transport: { type: "stdio", command: "x", args: [], env: null, env_vars: [] },
  },
  { name: "new", enabled: true, transport: { type: "a way of tomorrow" } },
  {
    name: "mail",
    enabled: true,
    transport: {
      type: "streamable_http",
      url: "https://mail.example/mcp",
      bearer_token_env_var: "MAIL_TOKEN",
      http_headers: null,
      env_http_headers: { "X-Team": "TEAM" },
    },
    tool_timeout_sec: 9,
  },
];

it("asks Codex for its connectors, and takes what comes from variables for keys", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-found-"));
  const codex = `#!/bin/sh\n[ "$*" = "mcp list --json" ] && cat <<'END'\n${JSON.stringify(TOLD)}\nEND\n`;
  writeFileSync(join(folder, "codex"), codex, { mode: 0o700 });
  try {
    const found = await findConnectors({ PATH: `${folder}:/bin`, HOME: folder });
    expect(found.map(({ found: { definition, ignored } }) => [definition, ignored])).toEqual([
      [
        {
          name: "notes",
          transport: {
            type: "stdio",
            command: "notes",
            args: ["--fast"],
            env: { LEVEL: "1", NOTES_KEY: saved("NOTES_KEY") },
          },
        },
        undefined,
      ],
      [
        {
          name: "mail",
          transport: {
            type: "http",
            url: "https://mail.example/mcp",
            headers: { "X-Team": saved("TEAM"), Authorization: `Bearer ${saved("MAIL_TOKEN")}` },
          },
        },
        ["timeout"],
      ],
    ]);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});

it("reads Vibe's settings, and takes a key that comes from a variable for one", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-found-"));
  const settings = `
    active_model = "any"
    [[mcp_servers]]
    name = "mail"
    transport = "http"
    url = "https://mail.example/mcp"
    api_key_env = "MAIL_KEY"
    [[mcp_servers]]
    name = "notes"
    transport = "stdio"
    command = "notes"
    args = ["--fast"]
    [[mcp_servers]]
    url = "https://nameless.example"
  `;
  mkdirSync(join(folder, ".vibe"));
  writeFileSync(join(folder, ".vibe/config.toml"), settings);
  try {
    const found = await findConnectors({ PATH: "/bin", HOME: folder });
    expect(found.map(({ found: { definition } }) => definition)).toEqual([
      {
        name: "mail",
        transport: {
          type: "http",
          url: "https://mail.example/mcp",
          headers: { Authorization: `Bearer ${saved("MAIL_KEY")}` },
        },
      },
      { name: "notes", transport: { type: "stdio", command: "notes", args: ["--fast"] } },
    ]);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});

import { expect, it } from "vitest";
import { isPrivateExportFile } from "./private-files";

const file = (path: string, text: string | null = "Hello") => ({
  path,
  bytes: 1,
  sha256: "0".repeat(64),
  text,
});

it.each([
  ["README.md", false],
  ["notes/database.md", false],
  ["docs/secrets.txt", true],
  ["docs/secretary.md", false],
  ["config/.env.local", true],
  ["config/.environment", false],
  ["keys/server.pem", true],
  ["keys/server.pem.md", false],
  ["a/b/MEMORY.md", true],
  ["a/memory/b.md", true],
  [".git/config", true],
  ["hard-limit-mail.md", true],
  ["package.json", false],
  ["Settings.Local.json", true],
])("keeps the file %s private: %s", (path, isPrivate) => {
  expect(isPrivateExportFile(file(path), "skill")).toBe(isPrivate);
});

it("keeps a coworker's own work private, not a task's", () => {
  expect(isPrivateExportFile(file("work/notes.md"), "coworker")).toBe(true);
  expect(isPrivateExportFile(file("work/notes.md"), "skill")).toBe(false);
  expect(isPrivateExportFile(file("a/drafts/notes.md"), "coworker")).toBe(false);
});

const LETTERS = "abcdefghijklmnop";

it.each([
  ["See /home/mia", true],
  ["Saved in /home/mia/mail", true],
  ["path=/Users/mia/", true],
  ["https://example.org/home/mia/", false],
  ["one\n/etc/hosts", true],
  ["the and/or/var/ question", false],
  ["C:\\Users", true],
  ["https://example.org", false],
  ["\\\\server\\share", true],
  ["-----BEGIN RSA PRIVATE KEY-----", true],
  ["-----BEGIN PUBLIC KEY-----", false],
  [`use sk-${LETTERS}`, true],
  [`use ghp_${LETTERS}`, true],
  [`use github_pat_${LETTERS}`, true],
  [`a disk-${LETTERS}`, false],
  ["use sk-short", false],
  ["password: hunter2", true],
  ["password = hunter2 # mine", true],
  ['API-Key = "abc def"', true],
  ['{ "access_token": "abc" }', true],
  [`api_key = "\${API_KEY}"`, false],
  ["password = null", false],
  ["password: none", false],
  ["password: nonetheless", true],
  ["password = readPassword()", false],
  ["The password is secret", false],
  ["chat ses_0192", true],
  ["the processes_list", false],
])("keeps a file with the text %j private: %s", (text, isPrivate) => {
  expect(isPrivateExportFile(file("a.md", text), "skill")).toBe(isPrivate);
});

import { expect, it } from "vitest";
import { replaceSecrets } from "./secrets-in-text";

it.each([
  [
    "postgresql://ana:p@ss:word@host:5432/db?sslmode=require",
    "postgresql://ana:…@host:5432/db?sslmode=require",
  ],
  ["mongodb://ana:word@one:1,two:2/db", "mongodb://ana:…@one:1,two:2/db"],
  ["Server=db;User=ana;Password=word;", "Server=db;User=ana;Password=…;"],
  ["Authorization: Bearer abc", "Authorization: Bearer …"],
  ["--header=X-Api-Key: abc", "--header=X-Api-Key: …"],
  ['{"Authorization":"Token abc","Accept":"*/*"}', '{"Authorization":"Token …","Accept":"*/*"}'],
  ["Bearer abcdefgh", "Bearer …"],
  [`Authorization: Bearer \${TOKEN}`, `Authorization: Bearer \${TOKEN}`],
  ["https://example.org/mcp?page=2", "https://example.org/mcp?page=2"],
  ["redis://localhost:6379/0", "redis://localhost:6379/0"],
  ["Accept: text/html", "Accept: text/html"],
  ["C:\\tools\\run.exe", "C:\\tools\\run.exe"],
])("shows %j as %j", (text, shown) => {
  expect(replaceSecrets(text, () => "…")).toBe(shown);
});

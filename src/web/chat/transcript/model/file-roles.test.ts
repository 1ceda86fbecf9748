import { expect, it } from "vitest";
import { internalFileRole } from "./file-roles";

const cases: readonly [path: string, role: string | null, helperRole?: string | null][] = [
  ["/app/ana/skills/invoices/SKILL.md", "skill"],
  ["/app/ana/adrs/one.md", null, "limit"],
  ["/app/ana/hard-limits.md", null, "limit"],
  ["/app/ana/Memory.md", "memory"],
  ["notes/memories/may.md", "memory"],
  ["/app/ana/CLAUDE.md", "instructions"],
  ["/app/ana/invoices.md", null],
  ["/app/ana/../bo/memory.md", null],
  ["/app/ana", null],
];

it.each(cases)("sees in an edit of %s: %s", (path, role, helperRole = role) => {
  const input = JSON.stringify({ file_path: path });
  const roleFor = (helper: boolean, appFolder: string | null = "/app/ana") =>
    internalFileRole(
      { coworkerId: "ana", projectFolder: null, appFolder, helper },
      "claude",
      "Write",
      input,
      "/app/ana",
    );
  expect([roleFor(false), roleFor(true), roleFor(true, null)]).toEqual([role, helperRole, null]);
});

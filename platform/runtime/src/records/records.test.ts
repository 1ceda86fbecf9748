import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { formDraftKey } from "@mivo/shared/records/draft";
import type { Project } from "@mivo/shared/records/project";
import { afterAll, expect, it } from "vitest";
import { createNotices } from "../notices";
import { openStore } from "../store/store";
import { createRecords } from "./records";

const directory = mkdtempSync(join(tmpdir(), "mivo-records-"));
const database = openStore(directory);
afterAll(() => {
  database.close();
  rmSync(directory, { recursive: true });
});

const garden: Project = {
  version: 1,
  organization_id: "o",
  user_id: "u",
  name: "Garden",
  folder: "/garden",
  group_id: null,
};

it("leaves a record as it is that a newer version wrote, and goes on with the others", () => {
  const records = createRecords(database, createNotices(console.error), console.log, () => 1);
  const newer = { ...garden, folder: { path: "/garden" } };
  const withMore = { ...garden, colour: "green" };
  records.put("projects", "a", withMore);
  records.put("projects", "b", newer);
  records.write("projects", "c", { ...garden, user_id: "v" });

  expect(records.read("projects", "b")).toMatchObject({ value: null, version: 1 });
  expect(records.read("projects", "d")).toBeNull();
  const seen = [];
  for (const { id, value } of records.all("projects")) {
    seen.push([id, value?.name]);
    records.change("projects", id, (project) => ({ ...project, name: "Yard" }));
  }
  expect(seen).toEqual([
    ["a", "Garden"],
    ["b", undefined],
    ["c", "Garden"],
  ]);
  expect([...records.all("projects", { user_id: "u", name: "Yard" })].map(({ id }) => id)).toEqual(["a"]);
  expect(() => records.write("projects", "b", garden)).toThrow("cannot read");
  expect(() => records.write("projects", "d", { ...garden, name: "" })).toThrow("could not be read");
  expect(records.get("projects", "b")).toMatchObject({ value: newer, version: 1 });
  expect(records.get("projects", "a")?.value).toEqual({ ...withMore, name: "Yard" });
});

it("removes with a record what somebody has begun to write of it", () => {
  const records = createRecords(database, createNotices(console.error), console.log, () => 1);
  for (const id of ["garden", "yard"]) {
    records.put("projects", id, garden);
    records.put("drafts", formDraftKey("note", "u", id), { text: "Roses" });
  }
  records.remove("projects", "garden");
  expect([...records.all("drafts")].map(({ id }) => id)).toEqual([formDraftKey("note", "u", "yard")]);
});

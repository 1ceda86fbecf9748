/*
 * Checks buildOverviewRows against seven invented projects that share one data object. The first
 * test follows how threads become a count, a status and a last activity, and the second counts how
 * many rows a query leaves.
 */
import { expect, it } from "vitest";
import { buildOverviewRows } from "./overview-rows";

/**
 * Seven names are exactly SEARCHED_PROJECTS, so taking one project away turns the search off.
 */
const names = ["Shop", "Site", "Plans", "Taxes", "Garden", "Music", "Old"];
const projects = names.map((name) => ({
  id: name,
  value: { name, folder: `/home/${name}`, ...(name === "Shop" && { lead_coworker_id: "gone" }) },
}));
const thread = (at: number, tone: string, other: object = {}) => ({
  latest: { at },
  badge: { tone },
  archived: false,
  needsYou: tone === "needs",
  ...other,
});
const data = {
  projects,
  coworkers: [{ id: "ada", value: { name: "Ada" } }],
  threads: new Map([
    ["Site", [thread(8, "working"), thread(5, "needs")]],
    ["Shop", [thread(10, "needs", { archived: true }), thread(9, "neutral")]],
  ]),
  firstId: null,
} as unknown as Parameters<typeof buildOverviewRows>[0];

it("sums up the work in each project, the latest first", () => {
  const [shop, site, plans] = buildOverviewRows(data, "", "en");
  expect(shop).toMatchObject({ id: "Shop", lead: null, count: 1, status: null, lastActive: 9 });
  expect(site).toMatchObject({ id: "Site", lead: { id: "ada" }, count: 2, status: "needs", lastActive: 8 });
  expect(plans).toMatchObject({ id: "Plans", count: 0, status: null, lastActive: null });
});

it("searches names and folders once there are many projects", () => {
  const found = (few: number, query: string) =>
    buildOverviewRows({ ...data, projects: data.projects.slice(few) }, query, "en").length;
  // The query is trimmed and lowercased to "home/s", which fits only /home/Shop and /home/Site.
  // With one project cut off, six remain, so "nothing" is ignored and all six come back.
  expect([found(0, " HOME/s"), found(1, "nothing")]).toEqual([2, 6]);
});

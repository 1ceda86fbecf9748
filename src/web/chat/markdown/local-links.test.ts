/*
 * Checks where placesOf looks for a linked file, given the folders of a session, the first being
 * where the link was written.
 */
import { expect, it } from "vitest";
import { placesOf } from "./local-links";

/**
 * The space matters: the encoded path must match this folder as well.
 */
const HAD = "/home/noa/My garden";
const HAS = "/home/noa/Greens";

it.each([
  [
    "notes/beds.md",
    [HAD, HAS],
    [
      { path: "notes/beds.md", cwd: HAD },
      { path: "notes/beds.md", cwd: HAS },
    ],
  ],
  ["notes/beds.md", [], [{ path: "notes/beds.md" }]],
  [`${HAD}/beds.md`, [HAD, HAS], [{ path: `${HAD}/beds.md` }, { path: "beds.md", cwd: HAS }]],
  [
    "/home/noa/My%20garden/beds.md",
    [HAD, HAS],
    [{ path: "/home/noa/My%20garden/beds.md" }, { path: "beds.md", cwd: HAS }],
  ],
  ["/etc/hosts", [HAD, HAS], [{ path: "/etc/hosts" }]],
])("looks for %s of a session that worked in %j", (path, folders, places) => {
  expect(placesOf(path, folders)).toEqual(places);
});

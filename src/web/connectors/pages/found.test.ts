/*
 * Checks the rules behind the found connectors and the line that says where a connector is on,
 * without drawing anything. Tables of cases cover the folder check and the wording, and a fake
 * import that fails from its second batch on covers batching.
 */
import type { ConnectorTransport, FoundConnector } from "@mivo/shared/connectors/store";
import { expect, it } from "vitest";
import type { ConnectorPlace } from "../scopes";
import { needsProjectFolder } from "./found";
import { importFoundConnectors } from "./found-review";
import { placesByConnector, whereOnText } from "./where-on";

const program = (command: string, ...args: string[]): ConnectorTransport => ({
  type: "stdio",
  command,
  args,
});

// Each true row has one reason of its own: an ignored cwd, a source with a project, a relative
// command, a relative argument. The last row has a project too, but an http transport does not run
// in a folder.
it.each<[boolean, ConnectorTransport, Partial<FoundConnector>]>([
  [false, program("npx", "-y", "server"), {}],
  [true, program("npx"), { ignored: ["cwd"] }],
  [true, program("npx"), { sources: [{ app: "claude", project: "/site" }] }],
  [true, program(".\\run.cmd"), {}],
  [true, program("node", "../server.js"), {}],
  [false, { type: "http", url: "https://mail.example" }, { sources: [{ app: "claude", project: "/site" }] }],
])("tells whether a command counts on its folder: %s for %j", (expected, transport, more) => {
  const definition = { name: "Any", transport };
  // The row's own fields come last, so its sources replace the default one, which has no project.
  expect(needsProjectFolder({ definition, sources: [{ app: "claude" }], ...more })).toBe(expected);
});

it("brings found connectors in by batches, and leaves what failed to be tried again", async () => {
  // 300 ids make one full batch of 256 and a rest of 44.
  const ids = Array.from({ length: 300 }, (_, index) => String(index));
  const asked: number[] = [];
  const importFound = async (_: number, batch: readonly string[]) => {
    asked.push(batch.length);
    if (asked.length > 1) return null;
    const statuses = ["exists", "missing", "failed"] as const;
    // Ids 0, 1 and 2 take the three listed statuses; from 3 on the lookup gives undefined and the
    // id counts as imported. So 0 is there, while 1 and 2 are left.
    return batch.map((id) => ({ id, status: statuses[Number(id)] ?? ("imported" as const) }));
  };
  const there = await importFoundConnectors({ importFound }, 1, ids);
  expect(asked).toEqual([256, 44]);
  expect(ids.filter((id) => !there.has(id))).toEqual(["1", "2", ...ids.slice(256)]);
});

const chat = (id: string): ConnectorPlace => ({
  kind: "chat",
  id,
  name: id,
  coworker: "ana",
  project: null,
  caption: "",
});
const ana: ConnectorPlace = { kind: "coworker", id: "ana", name: "Ana" };
const site: ConnectorPlace = { kind: "project", id: "site", name: "Site" };

it.each<[readonly ConnectorPlace[], string, object | undefined]>([
  [[], "connectors.row.off", undefined],
  [[ana], "connectors.row.onTeammate", { teammate: "Ana" }],
  [[site], "connectors.row.onProject", { project: "Site" }],
  [[chat("1"), chat("2"), chat("3")], "connectors.row.onChats", { count: 3 }],
  [[site, chat("1")], "connectors.row.onPlaces", { count: "2" }],
])("says where a connector is on: %#", (places, key, values) => {
  const enabled = ["mail"];
  // Only the places of the row get a toggle, though all five are passed in below, so a place
  // without one must not show up.
  const toggles = new Map(places.map(({ kind, id }) => [`${kind}:${id}`, { version: 1, enabled }]));
  const on = placesByConnector([ana, site, chat("1"), chat("2"), chat("3")], toggles).get("mail") ?? [];
  expect(whereOnText(on, String)).toEqual({ key, ...(values && { values }) });
});

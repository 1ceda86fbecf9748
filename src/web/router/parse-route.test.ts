/*
 * Runs parseRoute over a table of hashes and the routes they must give, with refused forms next to
 * accepted ones. The hashes are written out rather than built with the hash helpers, which pins
 * the address format itself and reaches malformed input that the helpers do not produce.
 */
import { expect, it } from "vitest";
import { parseRoute, type Route } from "./parse-route";

const uuid = "0199f2a0-0000-7000-8000-000000000001";
const chat = `ses_${uuid}`;
const listing = `listing_${uuid}`;
const version = `version_${uuid}`;
const unknown: Route = { name: "unknown" };
/**
 * An empty path and the written-out name both lead to this route.
 */
const needsYou: Route = { name: "needs-you" };

/**
 * Neighbouring rows often differ in a single rule. A trailing slash adds an empty segment: it is
 * refused as a version id after a listing, but accepted as an empty coworker id in "#/new/p/". The
 * event number 9007199254740992 is one above the largest safe integer. "#/%E0%A4%A" ends in an
 * incomplete escape, which makes decodeURIComponent throw. "#/constructor" would be found by a
 * careless lookup in a plain object.
 */
const routes: readonly [hash: string, route: Route][] = [
  ["", needsYou],
  ["#", needsYou],
  ["#/", needsYou],
  ["#/needs-you", needsYou],
  ["#/needs-you/x", unknown],
  ["#/all-projects", { name: "all-projects" }],
  ["#/constructor", unknown],
  ["#/%E0%A4%A", unknown],
  [`#/chat/${chat}`, { name: "chat", sessionId: chat }],
  [`#/chat/${chat}/at/12`, { name: "chat", sessionId: chat, at: 12 }],
  [`#/chat/${chat}/at/0`, unknown],
  [`#/chat/${chat}/at/07`, unknown],
  [`#/chat/${chat}/at/9007199254740992`, unknown],
  [`#/chat/${chat}/at`, unknown],
  [`#/chat/${chat}/at/1/x`, unknown],
  ["#/chat/1", unknown],
  ["#/coworker/c%2F1/notes", { name: "coworker", coworkerId: "c/1", tab: "notes" }],
  ["#/coworker/c/tasks", { name: "coworker", coworkerId: "c", tab: "tasks" }],
  ["#/coworker/c/tasks/t", { name: "trained-task", coworkerId: "c", task: "t" }],
  ["#/coworker/c/tasks/teach", unknown],
  ["#/coworker/c/tasks/", unknown],
  ["#/coworker/c", unknown],
  ["#/settings", { name: "settings" }],
  ["#/settings/report", { name: "settings-report" }],
  ["#/settings/engines", { name: "engines" }],
  ["#/settings/engines/codex", { name: "engines", app: "codex" }],
  ["#/settings/engines/other", unknown],
  ["#/settings/connectors", unknown],
  ["#/settings/connectors/browse", { name: "connector-browse" }],
  [`#/settings/connectors/${uuid}`, { name: "connector", id: uuid }],
  ["#/settings/connectors/1", unknown],
  ["#/marketplace", { name: "marketplace" }],
  [`#/marketplace/${listing}`, { name: "marketplace-detail", listingId: listing, versionId: null }],
  [
    `#/marketplace/${listing}/${version}`,
    { name: "marketplace-detail", listingId: listing, versionId: version },
  ],
  [`#/marketplace/${listing}/`, unknown],
  [`#/marketplace/${listing}/${version}/x`, unknown],
  [`#/marketplace/${version}`, unknown],
  ["#/personal/c/new", { name: "personal-new", coworkerId: "c" }],
  ["#/new/p/", { name: "new", projectId: "p", coworkerId: "" }],
  ["#/new-project", { name: "new-project" }],
  ["#/project/", { name: "project", projectId: "" }],
  ["#/project/p/limits", { name: "project", projectId: "p", tab: "limits" }],
  ["#/project/p/other", unknown],
  ["#/welcome/engines", { name: "welcome", step: "engines" }],
  ["#/copy/expansion", { name: "copy-expansion" }],
  ["#/copy/other", unknown],
  ["#/change/c/%7B%7D", { name: "change", coworkerId: "c", change: {} }],
  [
    `#/change/c/${encodeURIComponent('{"chat":"a/b","extra":1}')}`,
    { name: "change", coworkerId: "c", change: { chat: "a/b" } },
  ],
  ["#/change/c/%7B", unknown],
  ["#/change/c/%5B%5D", unknown],
  ["#/change/c", unknown],
];

it.each(routes)("reads %s as %o", (hash, route) => {
  // toEqual ignores properties that are undefined, so a route with "at: undefined" would also pass
  // where no event is expected.
  expect(parseRoute(hash)).toEqual(route);
});

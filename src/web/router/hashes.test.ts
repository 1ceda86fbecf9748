/*
 * Checks that the hashes built for links are read back by parseRoute as the routes they stand for,
 * so builder and parser cannot drift apart unnoticed. Several rows use ids with a slash, a percent
 * sign, a number sign or a non-ASCII letter, which survive only if they are escaped on the way out
 * and decoded on the way in. A second table covers the names under which screens are reported.
 */
import { expect, it } from "vitest";
import * as hashes from "./hashes";
import { parseRoute, type Route } from "./parse-route";

const uuid = "0199f2a0-0000-7000-8000-000000000001";
/**
 * The parser checks these three kinds of id against schemas, so plain strings would come back as
 * "unknown".
 */
const [sessionId, listingId, versionId] = [`ses_${uuid}`, `listing_${uuid}`, `version_${uuid}`];

it.each<[hash: string, route: Route]>([
  [hashes.chatHash(sessionId), { name: "chat", sessionId }],
  [hashes.chatAtHash(sessionId, 12), { name: "chat", sessionId, at: 12 }],
  [hashes.trainedTaskHash("a/b", "50 %"), { name: "trained-task", coworkerId: "a/b", task: "50 %" }],
  [hashes.newChatHash("p#1", "c"), { name: "new", projectId: "p#1", coworkerId: "c" }],
  [hashes.newChatHash("p", ""), { name: "new", projectId: "p", coworkerId: "" }],
  [hashes.personalNewHash("æ"), { name: "personal-new", coworkerId: "æ" }],
  [hashes.marketplaceHash(listingId), { name: "marketplace-detail", listingId, versionId: null }],
  [hashes.marketplaceHash(listingId, versionId), { name: "marketplace-detail", listingId, versionId }],
  [hashes.changeHash("c"), { name: "change", coworkerId: "c", change: {} }],
  [
    hashes.changeHash("c", { limit: "No /etc?" }),
    { name: "change", coworkerId: "c", change: { limit: "No /etc?" } },
  ],
  [hashes.ALL_PROJECTS_HASH, { name: "all-projects" }],
  [hashes.SETTINGS_HASH, { name: "settings" }],
  [hashes.SETTINGS_ABOUT_HASH, { name: "settings-about" }],
  [hashes.SETTINGS_REPORT_HASH, { name: "settings-report" }],
  [hashes.CONNECTOR_BROWSE_HASH, { name: "connector-browse" }],
  [hashes.NEW_PROJECT_HASH, { name: "new-project" }],
])("%s leads to its screen", (hash, route) => {
  expect(parseRoute(hash)).toEqual(route);
  // The URL parser escapes some characters of a fragment itself. A hash that it changed would no
  // longer equal window.location.hash, with which the router compares hashes.
  expect(new URL(hash, "mivo://app/").hash).toBe(hash);
});

// One letter and up to 39 more characters pass, so 40 is the longest name that is kept.
it.each([
  ["trained-task", "trained-task"],
  ["trained_task", "unknown"],
  ["a".repeat(40), "a".repeat(40)],
  ["a".repeat(41), "unknown"],
])("reports the screen %s as %s", (name, reported) => {
  expect(hashes.screenName(name)).toBe(reported);
});

/*
 * Checks which threads a filter and a search leave, with the filter's name going through
 * `threadFilterOf` first.
 */
import { expect, it } from "vitest";
import { findThreads, threadFilterOf } from "./tabs";

const thread = (title: string, state: object = {}) => ({
  title,
  archived: false,
  unread: false,
  needsYou: false,
  ...state,
});
/**
 * The archived thread is unread and needs somebody too, which shows that those filters leave it
 * out.
 */
const THREADS = [
  thread("Menu", { unread: true }),
  thread("Map", { needsYou: true }),
  thread("Old menu", { archived: true, unread: true, needsYou: true }),
];

// Objects inherit "toString", but it is no filter of its own, so it falls back to "all".
it.each([
  ["all", "", ["Menu", "Map"]],
  ["unread", "", ["Menu"]],
  ["needsYou", "", ["Map"]],
  ["archived", "", ["Old menu"]],
  ["toString", " MENU ", ["Menu"]],
])("finds the threads of the filter %s with %j", (filter, search, titles) => {
  expect(findThreads(THREADS, threadFilterOf(filter), search).map(({ title }) => title)).toEqual(titles);
});

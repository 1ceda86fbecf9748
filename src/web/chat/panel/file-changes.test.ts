/*
 * Checks how chatFileChanges merges file events and linked views into one list. The helpers number
 * the events and flatten each result into a short string, so one comparison covers order, path and
 * time together.
 */
import { expect, it } from "vitest";
import { chatFileChanges, type FileChangeEvent } from "./file-changes";

/**
 * The first change gets seq and time 1, the next 2, so the number that ends an expected line tells
 * which event it came from.
 */
const changes = (...list: readonly (readonly [FileChangeEvent["payload"]["change"], string])[]) =>
  list.map(
    ([change, path], index): FileChangeEvent => ({
      type: "file_change",
      seq: index + 1,
      at: index + 1,
      payload: { change, path },
    }),
  );
const link = (entry: string, seq: number) => ({
  key: `link ${seq}`,
  title: `View ${seq}`,
  entry,
  sessionId: "ses",
  seq,
});
/**
 * Any seq above 9 stands for an event whose time is not known.
 */
const timeOf = (_: string, seq: number) => (seq > 9 ? null : seq);
const listed = (
  folder: string | null,
  events: readonly FileChangeEvent[],
  known: readonly ReturnType<typeof link>[] = [],
) =>
  chatFileChanges({
    changes: [{ sessionId: "ses", folders: folder === null ? [] : [folder], events }],
    known,
    timeOf,
  }).map((item) =>
    item.type === "view" ? `${item.title} ${item.at}` : `${item.change} ${item.path} ${item.at}`,
  );

it("lists the files that are there because of the chat, the latest first", () => {
  // index.html keeps its latest change, 3; gone.txt is added at 4 and deleted at 5 under its
  // absolute path, so it drops out; back.txt returns at 7.
  const events = changes(
    ["added", "/garden/site/index.html"],
    ["added", "./notes/plan.md"],
    ["modified", "/garden/site/index.html"],
    ["added", "gone.txt"],
    ["deleted", "/garden/site/gone.txt"],
    ["deleted", "back.txt"],
    ["added", "back.txt"],
  );
  expect(listed("/garden/site/", events)).toEqual([
    "added back.txt 7",
    "modified index.html 3",
    "added notes/plan.md 2",
  ]);
});

it("leaves out what is hidden or lies elsewhere", () => {
  // "site-2" begins with the folder's name but lies outside it.
  const events = changes(
    ["added", "/garden/site-2/index.html"],
    ["added", ".cache/page"],
    ["added", "C:\\work\\site\\src\\page.ts"],
  );
  expect(listed("/garden/site", events)).toEqual([]);
  expect(listed("C:\\work\\site", events)).toEqual(["added src/page.ts 3"]);
  expect(listed(null, events)).toEqual([]);
});

it("lists a file that can be shown once, by its latest link", () => {
  // Links 4 and 1 both lead to map.html, so only View 4 stays; link 10 has no time and goes last.
  const events = changes(["added", "map.html"], ["added", "notes.md"], ["modified", "/garden/site/map.html"]);
  const links = [link("./map.html", 4), link("map.html", 1), link("new.html", 10)];
  expect(listed("/garden/site", events, links)).toEqual(["View 4 4", "added notes.md 2", "View 10 null"]);
});

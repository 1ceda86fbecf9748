import { expect, it } from "vitest";
import { arrangeChats, buildChatTree, type ChatRow } from "./chat-tree";

type Fields = Partial<ChatRow> & { readonly below?: string };

const rowOf = ([id, fields]: readonly [string, Fields]): ChatRow => ({
  id,
  activeSessionId: id,
  threadId: null,
  coworkerId: "ana",
  projectId: null,
  title: id,
  archived: false,
  place: "notes",
  pinnedAt: null,
  startedForTeammate: false,
  task: null,
  schedule: null,
  ranAt: null,
  unread: false,
  unreadSessionIds: [],
  badge: null,
  ...fields,
});

/** The tree where nothing goes on. */
const quietTree = (arrangement: ReturnType<typeof arrangeChats>, rows: readonly ChatRow[]) =>
  buildChatTree({
    arrangement,
    rowOf: (id) => rows.find((row) => row.id === id),
    isRunning: () => false,
    pending: new Map(),
    helpers: new Map(),
    running: [],
    changed: [],
  });

/** The chats under their coworker, those below others indented, then the pinned and the hidden ones. */
function treeOf(chats: Readonly<Record<string, Fields>>, sessions: Readonly<Record<string, string>> = {}) {
  const rows = Object.entries(chats).map(rowOf);
  const parents = new Map([
    ...Object.entries(chats).map(([id, { below }]) => [id, below ?? null] as const),
    ...Object.entries(sessions),
  ]);
  const arrangement = arrangeChats({
    projects: [],
    coworkers: [{ id: "ana", name: "Ana", projectIds: [] }],
    chats: rows,
    parentOf: (id) => parents.get(id) ?? null,
  });
  const tree = quietTree(arrangement, rows);
  const lines = (shown: readonly { readonly id: string; readonly helper: boolean }[]) =>
    shown.map(({ id, helper }) => (helper ? `- ${id}` : id));
  return [lines(tree.personal[0]?.chats ?? []), lines(tree.pinned), tree.hiddenChatIds];
}

it.each<[name: string, tree: ReturnType<typeof treeOf>, shown: ReturnType<typeof treeOf>]>([
  [
    "a chat below the one that started it",
    treeOf({ a: {}, b: {}, c: { below: "a" } }),
    [["a", "- c", "b"], [], []],
  ],
  [
    "also where that one had moved on",
    treeOf({ a: {}, b: { below: "a2" } }, { a2: "a" }),
    [["a", "- b"], [], []],
  ],
  [
    "two that started each other, once",
    treeOf({ b: { below: "a" }, a: { below: "b" } }),
    [["a", "- b"], [], []],
  ],
  [
    "nothing below a chat that is put away",
    treeOf({ a: { archived: true }, b: { below: "a" }, c: { below: "b" } }),
    [[], [], []],
  ],
  [
    "pinned chats by themselves, with what is below them, the latest first",
    treeOf({ a: {}, b: { below: "a", pinnedAt: 1 }, c: { below: "b" }, d: { pinnedAt: 2 } }),
    [["a"], ["d", "b", "- c"], []],
  ],
  [
    "nothing of what a teammate was asked",
    treeOf({ a: {}, b: { below: "a", startedForTeammate: true }, c: { below: "b" } }),
    [["a"], [], ["b", "c"]],
  ],
])("shows %s", (_name, tree, shown) => expect(tree).toEqual(shown));

it("draws only what is new after a chat has come", () => {
  const known = [rowOf(["a", {}]), rowOf(["b", { coworkerId: "ben" }])];
  const placed = {
    projects: [],
    coworkers: ["ana", "ben"].map((id) => ({ id, name: id, projectIds: [] })),
    parentOf: () => null,
  };
  const draw = (chats: readonly ChatRow[], earlier?: ReturnType<typeof arrangeChats>) => {
    const arrangement = arrangeChats({ ...placed, chats }, earlier);
    return { arrangement, tree: quietTree(arrangement, chats) };
  };
  const before = draw(known);
  const { tree } = draw([rowOf(["c", {}]), ...known], before.arrangement);
  const [ana, ben] = before.tree.personal;
  expect(tree.personal[0]?.chats.map(({ id }) => id)).toEqual(["c", "a"]);
  expect(tree.personal[0]?.chats[1]).toBe(ana?.chats[0]);
  expect(tree.personal[1]).toBe(ben);
});

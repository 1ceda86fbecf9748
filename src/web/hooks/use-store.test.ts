import { expect, it, vi } from "vitest";
import { stableSelection } from "./use-store";

it("selects once per value, and keeps a selection that holds the same data", () => {
  let chats = [{ id: "c1", title: "Plan", unread: 1 }];
  const select = vi.fn((value: typeof chats) => value.map(({ title }) => ({ title })));
  const getTitles = stableSelection(() => chats, select);
  const titles = getTitles();
  expect(getTitles()).toBe(titles);
  expect(select).toHaveBeenCalledOnce();

  chats = chats.map((chat) => ({ ...chat, unread: 2 }));
  expect(getTitles()).toBe(titles);
  chats = chats.map((chat) => ({ ...chat, title: "New plan" }));
  expect(getTitles()).toEqual([{ title: "New plan" }]);
});

import { expect, it } from "vitest";
import { coworkerChatGroups, isReadOnlyChat } from "./chat-groups";

const chat = (id: string, project_id: string | null, more: object = {}) => ({
  id,
  created_at: id.length,
  value: { coworker_id: "ada", project_id, training: null, archived: false, ...more } as const,
});

it("lists a coworker's chats by project, and what taught it something with the personal ones", () => {
  const projects = ["Shop", "Site"].map((name) => ({ id: name, value: { name } }));
  const chats = [
    chat("thread", "Site"),
    chat("put away", "Shop", { archived: true }),
    chat("change", "Shop", { training: "change", archived: true }),
    chat("lesson", null, { training: "teach" }),
    chat("talk", null),
    chat("other's", null, { coworker_id: "bo" }),
  ];
  const groups = coworkerChatGroups("ada", chats, projects);
  expect(groups.map(({ project, chats: own }) => [project, own.map(({ id }) => id)])).toEqual([
    ["Site", ["thread"]],
    [null, ["change", "lesson", "talk"]],
  ]);
  expect(groups[1]?.chats.map(({ value }) => isReadOnlyChat(value))).toEqual([true, true, false]);
});

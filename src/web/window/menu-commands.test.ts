/*
 * Checks both halves of the menu module. A table of hashes goes through parseRoute and
 * sidebarTargetForRoute with one small set of projects, coworkers and chats, whose gaps force the
 * fallbacks. After that a fake bridge pushes commands through subscribeMenuCommands and
 * runMenuCommand, and a list records in order what they did.
 */
import { MenuCommandSchema } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { describe, expect, it } from "vitest";
import { parseRoute } from "../router/parse-route";
import { runMenuCommand, sidebarTargetForRoute, subscribeMenuCommands } from "./menu-commands";

describe("the new chat that fits where the person is", () => {
  const chatId = (number: number) => `ses_0199f2a0-0000-7000-8000-00000000000${number}`;
  // "empty" comes first but no coworker has it, so the search for any project has to go on to
  // "site".
  const projects = [{ id: "empty" }, { id: "site" }, { id: "shop" }];
  // Ada's first project is not listed above, so her page must pass over "gone" and take "shop".
  // For bo only "gone" is there, which leaves a personal chat.
  const coworkers = [
    { id: "ada", projectIds: ["gone", "shop", "site"] },
    { id: "bo", projectIds: ["gone"] },
  ];
  // The third chat differs from the first only in being archived, and the fourth joins bo to
  // "shop", which is missing from bo's projectIds.
  const chats = [
    { id: chatId(1), projectId: "shop", coworkerId: "ada", archived: false },
    { id: chatId(2), projectId: null, coworkerId: "bo", archived: false },
    { id: chatId(3), projectId: "shop", coworkerId: "ada", archived: true },
    { id: chatId(4), projectId: "shop", coworkerId: "bo", archived: false },
  ];
  const anywhere = "#/new/site/";

  it.each([
    ["a chat in a project", `#/chat/${chatId(1)}`, "#/new/shop/ada"],
    ["a chat outside projects", `#/chat/${chatId(2)}`, "#/personal/bo/new"],
    ["an archived chat", `#/chat/${chatId(3)}`, anywhere],
    ["a chat whose coworker left the project", `#/chat/${chatId(4)}`, anywhere],
    ["a new chat outside projects", "#/personal/bo/new", "#/personal/bo/new"],
    ["a new chat with nobody known", "#/personal/cy/new", anywhere],
    ["a new chat in a project", "#/new/shop/ada", "#/new/shop/ada"],
    ["a new chat without a coworker", "#/new/shop/", "#/new/shop/"],
    ["a project", "#/project/shop", "#/new/shop/"],
    ["a project without coworkers", "#/project/empty", anywhere],
    ["a coworker", "#/coworker/ada/notes", "#/new/shop/ada"],
    ["a task of a coworker whose project is not listed", "#/coworker/bo/tasks/t", "#/personal/bo/new"],
    ["a change for nobody known", "#/change/cy/%7B%7D", anywhere],
    ["elsewhere", "#/settings", anywhere],
  ])("from %s", (_name, hash, target) => {
    expect(sidebarTargetForRoute(parseRoute(hash), projects, coworkers, chats)).toBe(target);
  });

  it("is with the first coworker where no project has one, and none without coworkers", () => {
    const route = parseRoute("");
    expect(sidebarTargetForRoute(route, [{ id: "empty" }], coworkers, [])).toBe("#/personal/ada/new");
    expect(sidebarTargetForRoute(route, projects, [], chats)).toBeNull();
  });
});

it("runs what the person chooses from the menu, and nothing else", () => {
  // Replaced as soon as the code subscribes; from then on a call to push plays the part of the
  // menu.
  let push: (body: unknown) => void = () => {};
  const onMenuCommand: MivoBridge["onMenuCommand"] = (listener) => {
    push = listener;
    return () => {};
  };
  const done: unknown[] = [];
  // Records the hash when the action is given one and otherwise the name, so "go" shows up as its
  // target.
  const note = (name: string) => (hash?: string) => done.push(hash ?? name);
  const actions = {
    go: note("go"),
    toggleSidebar: note("toggleSidebar"),
    help: note("help"),
    sendFeedback: note("sendFeedback"),
    reportProblem: note("reportProblem"),
  };
  let newChat: string | null = null;
  const bridge = { onMenuCommand } as MivoBridge;
  subscribeMenuCommands((command) => runMenuCommand(command, newChat, actions), bridge);
  // Neither leaves a trace: there is no new-chat screen yet, and "quit" is not a command that the
  // menu module handles.
  for (const command of ["newChat", "quit"]) push(command);
  expect(done).toEqual([]);
  // The listener reads this variable when a command arrives, so the new value counts without
  // subscribing again.
  newChat = "#/new/shop/";
  // The list expected below follows the order of the schema's options and changes with it.
  for (const command of MenuCommandSchema.options) push(command);
  expect(done).toEqual([
    "#/new/shop/",
    "#/new-project",
    "toggleSidebar",
    "#/settings",
    "help",
    "reportProblem",
    "sendFeedback",
    "#/settings/about",
  ]);
});

import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { beforeEach, expect, it } from "vitest";
import {
  closeFocusedSession,
  createSessionFollower,
  focusChat,
  focusedSession,
  retainFollowedSessions,
  retainSessionHistory,
} from "./session-follower";

const watched = new Set<string>();
const focuses: string[] = [];
const newFollower = () =>
  createSessionFollower({
    watch: (id) => watched.add(id),
    unwatch: (id) => watched.delete(id),
    onFocus(id) {
      focuses.push(id);
      watched.add(id);
    },
  });
beforeEach(() => {
  watched.clear();
  focuses.length = 0;
});

const status = (session_id: string, fields: Partial<SessionStatus> = {}) =>
  ({
    session_id,
    state: "running",
    pending_permission: null,
    parent_session_id: null,
    ...fields,
  }) as SessionStatus;
const waiting = { pending_question: {} as SessionStatus["pending_question"] };

it("follows what is open, where the Runtime cannot list all statuses", () => {
  const follower = newFollower();
  focusChat("chat");
  follower.loadLegacy([
    status("open"),
    status("ended", { state: "failed" }),
    status("chat", { state: "dead" }),
  ]);
  expect([...watched]).toEqual(["chat", "open"]);
  follower.follow(status("open", { state: "cancelled" }));
  closeFocusedSession("chat");
  expect([[...watched], retainSessionHistory("x")]).toEqual([["chat"], null]);
});

it("follows what is on screen and what waits for the person, with whom it works for", () => {
  const follower = newFollower();
  const release = retainFollowedSessions("kept,also-kept");
  follower.loadAttention([status("idle"), status("asks", { ...waiting, parent_session_id: "parent" })]);
  expect([...watched].toSorted()).toEqual(["also-kept", "asks", "kept", "parent"]);

  focusChat("parent");
  follower.watchFocused("earlier-session");
  follower.follow(status("asks"));
  expect([...watched].toSorted()).toEqual(["also-kept", "earlier-session", "kept", "parent"]);

  const releaseAgain = retainSessionHistory("kept");
  release();
  focusChat("next");
  focusChat("next");
  expect([[...watched].toSorted(), focuses]).toEqual([
    ["kept", "next"],
    ["parent", "next", "next"],
  ]);
  releaseAgain?.();
  closeFocusedSession("parent");
  expect([...watched]).toEqual(["next"]);
  closeFocusedSession("next");
  expect([watched.size, focusedSession()]).toEqual([0, null]);
});

it("leaves it to the screens what is on screen", () => {
  focusChat("chat");
  const former = newFollower();
  const follower = newFollower();
  former.stop();
  focuses.length = 0;
  focusChat("chat");
  expect(focuses).toEqual(["chat"]);
  follower.stop();
  expect(focusedSession()).toBe("chat");
  closeFocusedSession("chat");
  expect(focusedSession()).toBeNull();
});

import { callerOver } from "@mivo/shared/runtime/calling/call";
import "../../i18n/testing";
import { afterEach, expect, it } from "vitest";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { resetAppData } from "../../stores/lifecycle";
import { changeChatKey, changeChatOnce } from "./change-chats";

afterEach(() => {
  resetAppData();
  setCurrentRuntime(null);
});

it("starts one chat for a request, however many ask for it, and another one after a failure", async () => {
  const calls: ((answer: object) => void)[] = [];
  setCurrentRuntime(callerOver({ callTool: () => new Promise((resolve) => calls.push(resolve)) }));
  const change = { task: "Report" };
  const request = { key: changeChatKey("ada", change), coworkerId: "ada", locale: "en", change } as const;
  const both = [changeChatOnce(request), changeChatOnce(request)];
  expect(calls).toHaveLength(1);
  calls[0]?.({ isError: true, content: [] });
  expect((await Promise.all(both)).map(({ ok }) => ok)).toEqual([false, false]);
  void changeChatOnce(request);
  expect(calls).toHaveLength(2);
});

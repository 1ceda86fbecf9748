import { activityBreadcrumbs, forgetActivity } from "@mivo/shared/report/activity";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { expect, it } from "vitest";
import {
  getAppApi,
  getConnectionResult,
  hasCurrentAppApi,
  setAppApi,
  setConnectionResult,
} from "./connection";
import { setCurrentRuntime } from "./current-runtime";
import { resetSessionStores } from "./sessions";

const connection = { url: "http://127.0.0.1:4123", token: "t" };
const failure = { error: "no Runtime" };

it.each([
  [
    [connection, failure, connection, null],
    ["connect", "disconnect", "reconnect", "disconnect"],
  ],
  [
    [failure, failure, connection, connection],
    ["disconnect", "reconnect"],
  ],
])("notes how the connection changed over %o", (results, states) => {
  forgetActivity(activityBreadcrumbs());
  for (const result of results) setConnectionResult(result);
  expect(activityBreadcrumbs().map(({ data }) => data)).toEqual(states.map((state) => ({ state })));
  setConnectionResult(null);
});

it.each([
  [failure, null],
  [connection, connection],
])("begins anew after %o with %o", (before, after) => {
  setConnectionResult(before);
  resetSessionStores();
  expect(getConnectionResult()).toBe(after);
  setConnectionResult(null);
});

it("knows what the Runtime can do until another one takes its place", () => {
  const caller = {} as RuntimeCaller;
  setCurrentRuntime(caller);
  setAppApi(127);
  expect(hasCurrentAppApi()).toBe(false);
  setAppApi(128);
  setCurrentRuntime(caller);
  expect(hasCurrentAppApi()).toBe(true);
  setCurrentRuntime(null);
  expect([getAppApi(), hasCurrentAppApi()]).toEqual([null, false]);
});

import { beforeEach, expect, it } from "vitest";
import {
  clearToasts,
  dismissToastsAbout,
  dismissToastsByTitle,
  pushToast,
  replaceToast,
  showErrorToast,
  type Toast,
  type ToastContent,
  toastStore,
  toggleErrorToast,
} from "./toasts";

beforeEach(clearToasts);

const shown = () => toastStore.getSnapshot();
const failed = (id: string, more: Partial<ToastContent> = {}): ToastContent => ({
  tone: "error",
  title: { key: "limits.compile.body", values: { agent: id } },
  ...more,
});
const agents = (toasts: readonly Toast[] = shown()) => toasts.map(({ title }) => title.values?.agent);

it("keeps the last three of the window, behind those of views", () => {
  for (const id of ["a", "b", "c"]) pushToast(failed(id));
  for (const id of ["v", "w", "x", "y"]) pushToast(failed(id, { scope: "view" }));
  pushToast(failed("d"));
  expect(agents()).toEqual(["v", "w", "x", "y", "b", "c", "d"]);
});

it.each<
  [name: string, first: Partial<ToastContent>, second: Partial<ToastContent>, id: string, left: number]
>([
  ["the same title", {}, {}, "a", 1],
  ["the same title of another tone", {}, { tone: "info" }, "a", 2],
  ["the same title in another view", {}, { scope: "view" }, "a", 2],
  ["the same key", { key: "k" }, { key: "k" }, "b", 1],
  ["a key, then none", { key: "k" }, {}, "a", 2],
])("replaces what it says again: %s", (_name, first, second, id, left) => {
  const firstId = pushToast(failed("a", first));
  const secondId = pushToast(failed(id, second));
  expect(secondId).toBeGreaterThan(firstId);
  expect(shown()).toHaveLength(left);
  expect(shown().at(-1)?.id).toBe(secondId);
});

it("changes a toast where it stands, unless it is gone", () => {
  const [first] = [pushToast(failed("a")), pushToast(failed("b"))];
  replaceToast(first, failed("c"));
  expect(agents()).toEqual(["c", "b"]);
  clearToasts();
  replaceToast(first, failed("c"));
  expect(shown()).toEqual([]);
});

it("takes an error away once an attempt succeeds, or with what it is about", () => {
  const title = failed("a").title;
  for (const scope of ["one", "two"]) toggleErrorToast(false, title, { key: "load", scope });
  toggleErrorToast(true, title, { key: "load" });
  expect(shown()).toEqual([]);

  for (const key of ["save:a", "save:b", "save:ab"]) toggleErrorToast(false, title, { key });
  dismissToastsAbout("a");
  expect(shown().map(({ key }) => key)).toEqual(["save:b", "save:ab"]);
  clearToasts();

  showErrorToast(title);
  showErrorToast(failed("b").title);
  dismissToastsByTitle(title.key, title.values);
  expect(agents()).toEqual(["b"]);
  const before = shown();
  dismissToastsByTitle("common.tryAgain");
  expect(shown()).toBe(before);
  toggleErrorToast(true, title);
  expect(shown()).toEqual([]);
});

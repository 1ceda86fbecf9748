import type { MivoBridge } from "@mivo/shared/bridge/members";
import { vi } from "vitest";

interface TestPageOptions {
  readonly hash?: string;
  /** The members that the desktop's bridge has. */
  readonly mivo?: object;
}

/** For tests: a new page without a browser, with what the page's code asks of one. `vi.unstubAllGlobals` ends it. */
export function testPage({ hash = "", mivo }: TestPageOptions = {}) {
  const stored = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const location = { hash };
  const history = {
    state: null,
    replaceState(_state: unknown, _title: string, hash: string) {
      location.hash = hash;
    },
  };
  const documentElement = { lang: "", style: { getPropertyValue: () => "1" } };
  const document = { visibilityState: "visible", location, documentElement };
  const page = Object.assign(new EventTarget(), { location, history, mivo: mivo as MivoBridge | undefined });
  vi.stubGlobal("window", page);
  vi.stubGlobal("document", Object.assign(new EventTarget(), document));
  vi.stubGlobal("history", history);
  vi.stubGlobal("HashChangeEvent", Event);
  vi.stubGlobal("localStorage", localStorage);
  return page;
}

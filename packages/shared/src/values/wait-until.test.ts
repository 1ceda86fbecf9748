import { expect, it } from "vitest";
import { createSignal } from "../stores/signal";
import { waitUntil } from "./wait-until";

/** A wait for an even number, with all that can end it. */
function start(first: number, signal?: AbortSignal) {
  const changed = createSignal();
  let value = first;
  const timers = new Set<() => void>();
  let listeners = 0;
  const answer = waitUntil({
    decide: () => (value % 2 === 0 ? value : undefined),
    sources: [
      (listener) => {
        const stop = changed.subscribe(listener);
        listeners += 1;
        return () => {
          listeners -= 1;
          stop();
        };
      },
    ],
    otherwise: "too late",
    signal,
    ms: 50,
    schedule(run) {
      timers.add(run);
      return () => timers.delete(run);
    },
  });
  return {
    answer,
    become(next: number) {
      value = next;
      changed.emit();
    },
    passTime: () => timers.forEach((run) => void run()),
    left: () => listeners + timers.size,
  };
}

it("answers with what is there, or will be, unless the time or the signal ends it first", async () => {
  const stopped = new AbortController();
  const cases = [
    [start(2), () => {}, 2],
    [start(1), (wait) => [3, 4, 6].forEach(wait.become), 4],
    [start(1), (wait) => wait.passTime(), "too late"],
    [start(1, stopped.signal), () => stopped.abort(), "too late"],
    [start(2, AbortSignal.abort()), () => {}, "too late"],
  ] as const satisfies readonly (readonly [
    ReturnType<typeof start>,
    (wait: ReturnType<typeof start>) => void,
    unknown,
  ])[];
  for (const [wait, happens, expected] of cases) {
    happens(wait);
    expect(await wait.answer).toBe(expected);
    expect(wait.left()).toBe(0);
  }
});

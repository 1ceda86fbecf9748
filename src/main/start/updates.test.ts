import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { expect, it } from "vitest";
import { createQuitState } from "./quit";
import { followUpdates } from "./updates";

it("goes on where it was when an installation comes to nothing", async () => {
  const steps: unknown[] = [];
  const quit = createQuitState();
  let tell: (status: UpdateStatus) => void = () => {};
  const step = (name: string) => async () => void steps.push(name);
  const send = (_channel: string, { state }: UpdateStatus) => steps.push(state);
  const page = { isDestroyed: () => false, send };
  followUpdates(
    {
      subscribe(listener) {
        tell = listener;
        return () => {};
      },
    },
    {
      host: { windows: { all: () => [{ page }] } },
      quit,
      quitAfterStop: { reset: () => steps.push(`reset, quitting: ${quit.isQuitting()}`) },
    } as unknown as Parameters<typeof followUpdates>[1],
    { runtime: { restart: step("restart") }, connection: { reconnect: step("reconnect") as never } },
  );

  const resumed = ["restart", "reset, quitting: false", "reconnect"];
  const told = async (status: UpdateStatus) => {
    quit.begin();
    steps.length = 0;
    tell(status);
    await new Promise((resolve) => setImmediate(resolve));
    return steps;
  };
  const manual: UpdateStatus = { state: "manual", path: "/tmp/Mivo.deb" };
  expect(await told({ state: "ready" })).toEqual(["ready"]);
  expect(await told(manual)).toEqual(["manual", ...resumed]);
  expect(await told({ ...manual, attempt: "failed" })).toEqual(["manual"]);
  expect(await told({ state: "failed", stage: "download", failureId: 1 })).toEqual(["failed"]);
  expect(await told({ state: "failed", stage: "install", failureId: 2 })).toEqual(["failed", ...resumed]);
});

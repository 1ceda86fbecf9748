import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { afterEach, beforeEach, expect, it } from "vitest";
import { resetAppData } from "../../stores/lifecycle";
import { applySessionStatus } from "../../stores/sessions";
import { createSendController } from "./controller";
import { CANCELLED_RESULT, type SendResult } from "./outcome";

beforeEach(() => {
  applySessionStatus({ session_id: "c", state: "failed", last_event_at: 1 } as SessionStatus);
});
afterEach(resetAppData);

it("keeps one attempt at a time, whose place only a forced one takes", async () => {
  const controller = createSendController("c");
  const outcome = () => controller.attemptStore.getSnapshot();
  const finish: ((result: SendResult) => void)[] = [];
  const run = () => new Promise<SendResult>((resolve) => finish.push(resolve));
  const settled = () => new Promise((resolve) => setTimeout(resolve));

  const first = controller.start(run);
  await settled();
  expect(controller.start(run)).toBeUndefined();
  controller.start(run, { force: true });
  await settled();
  expect([first?.aborted, outcome()?.number]).toEqual([true, 2]);
  finish[0]?.({ ok: true });
  await settled();
  expect(outcome()?.outcome).toBe("calling");
  finish[1]?.(CANCELLED_RESULT);
  await settled();
  expect(outcome()?.outcome).toBe("refused");

  controller.tryAgain();
  await settled();
  finish[2]?.({ ok: true });
  await settled();
  expect(outcome()).toMatchObject({ number: 3, outcome: "accepted" });
});

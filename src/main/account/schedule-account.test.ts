import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { expect, it, vi } from "vitest";
import { createScheduleAccountWriter } from "./schedule-account";

it("tells the Runtime whose tasks may run, and again after each reconnect", async () => {
  const folder = await mkdtemp(join(tmpdir(), "schedule-"));
  const told: unknown[] = [];
  let reconnected = () => {};
  const write = createScheduleAccountWriter(
    {
      tools: callerOver({
        connectionEpoch: () => 0,
        async callTool({ arguments: { account } }) {
          told.push(account);
          return { structuredContent: { ok: true } };
        },
      }),
      listen(listener) {
        reconnected = () => listener(null);
      },
    },
    join(folder, "runtime"),
  );
  const account = { user_id: "ada", organization_id: "org" };
  await write({ ...account, email: "ada@example.com" } as never);
  await write(account);
  expect(told).toEqual([account]);
  reconnected();
  await vi.waitFor(() => expect(told).toEqual([account, account]));
  await write(null);
  expect(await readFile(join(folder, "runtime/desktop-schedule-account.json"), "utf8")).toBe("null");
  await rm(folder, { recursive: true });
});

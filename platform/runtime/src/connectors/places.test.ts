import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { COMPUTER_USE_ID, createPlaces } from "./places";

const OTHER = "01940000-0000-7000-8000-000000000001";

it("tells each place in one way, and forbids nothing where a connector is off by itself", async () => {
  const directory = mkdtempSync(join(tmpdir(), "mivo-places-"));
  const { context, stop } = (await startDaemon({ directory })) as Daemon;
  try {
    const scope = { kind: "coworker", id: "ada" } as const;
    const onByItself = createPlaces(context, false);
    const isOn = { enabled: [COMPUTER_USE_ID], off: [] };
    expect(onByItself.placeOf(scope)).toEqual({ version: 0, ...isOn });
    expect(onByItself.set(scope, OTHER, true, 0).enabled).toEqual([OTHER, COMPUTER_USE_ID]);
    expect(onByItself.set(scope, OTHER, false, 1)).toEqual({ version: 2, ...isOn });
    expect(onByItself.set(scope, COMPUTER_USE_ID, false, 2)).toEqual({
      version: 3,
      enabled: [],
      off: [COMPUTER_USE_ID],
    });

    const offByItself = createPlaces(context, true);
    const saysNothing = { enabled: [], off: [] };
    expect(offByItself.placeOf(scope)).toEqual({ version: 3, ...saysNothing });
    expect(offByItself.set(scope, COMPUTER_USE_ID, true, 3)).toEqual({ version: 4, ...isOn });
    expect(offByItself.set(scope, COMPUTER_USE_ID, false, 4)).toEqual({ version: 5, ...saysNothing });

    const isTheirs = (id: string) => id === "theirs";
    offByItself.set({ kind: "chat", id: "theirs" }, OTHER, true, 0);
    expect(onByItself.list(isTheirs)).toEqual({
      told: { "coworker:ada": { version: 5, ...isOn } },
      others: { version: 0, ...isOn },
    });

    context.records.put("_connector_scopes", "coworker:ada", { off: "computer" });
    expect(onByItself.placeOf(scope)).toEqual({ version: 6, enabled: [], off: [COMPUTER_USE_ID] });
    expect(() => onByItself.set(scope, COMPUTER_USE_ID, true, 6)).toThrow("cannot read");
  } finally {
    await stop();
    rmSync(directory, { recursive: true, force: true, maxRetries: 10 });
  }
});

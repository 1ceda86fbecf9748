import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runtimeSocketUrl } from "@mivo/shared/runtime/calling/socket-url";
import { afterAll, bench, describe } from "vitest";
import { WebSocket } from "ws";
import { type Daemon, startDaemon } from "./start-daemon";
import { connectClient, insertSession, insertTextEvents } from "./testing";

const directory = await mkdtemp(join(tmpdir(), "mivo-bench-"));
const daemon = (await startDaemon({ directory })) as Daemon;
afterAll(async () => {
  await daemon.stop();
  await rm(directory, { recursive: true, force: true, maxRetries: 10 });
});

const few = { iterations: 5, time: 0, warmupIterations: 1, warmupTime: 0 };

describe("1,000 record writes with a version guard", () => {
  const value = { version: 1, organization_id: "o", user_id: "u", text: "x".repeat(1000) };
  let version = 0;
  bench(
    "in the store",
    () => {
      for (let count = 0; count < 1000; count++) {
        ({ version } = daemon.context.records.put("drafts", "store", value, { if_version: version }));
      }
    },
    few,
  );

  let if_version = 0;
  bench(
    "over the connection",
    async () => {
      const { client, call } = await connectClient(daemon);
      for (let count = 0; count < 1000; count++) {
        const write = { collection: "drafts", id: "connection", value, if_version };
        if_version = Number((await call("records_put", write)).version);
      }
      client.close();
    },
    few,
  );
});

describe("10,000 events of one session", () => {
  const session_id = insertSession(daemon.context.database);
  insertTextEvents(daemon.context.database, session_id, 10_000);

  bench(
    "replayed over the socket",
    () =>
      new Promise<void>((resolve) => {
        const socket = new WebSocket(runtimeSocketUrl(daemon.url));
        const say = (frame: object) => socket.send(JSON.stringify(frame));
        socket.on("open", () => {
          say({ type: "auth", token: daemon.token });
          say({ type: "subscribe", session_id, after_seq: 0 });
        });
        let received = -1;
        socket.on("message", () => {
          received += 1;
          if (received < 10_000) return;
          socket.close();
          resolve();
        });
      }),
    few,
  );
});

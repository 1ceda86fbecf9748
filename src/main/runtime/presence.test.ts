/*
 * Checks when presence is told, how the publisher deals with answers and failures, and how window
 * and lock events become messages. The test of the state replaces sampling, publishing and the
 * timer with functions it controls. The publisher and the watcher talk over HTTP to a small local
 * server that answers health checks and collects the posts. The timing cases run on a clock set by
 * hand.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, describe, expect, it, vi } from "vitest";
import type { HostPower, HostWindow } from "../host";
import { createPresenceState, watchDesktopPresence } from "./presence";
import { createPresencePublisher, presenceAttemptTiming } from "./presence-publisher";

const ada = { organization_id: "o", user_id: "ada" };
const bob = { organization_id: "o", user_id: "bob" };
const presence = { epoch: "e", sequence: 1, owner: ada, foreground: true };

it("tells each change at once, and that the person is in front again and again", () => {
  let sample: "foreground" | "inactive" | "background" = "foreground";
  let repeat = () => {};
  const published: unknown[] = [];
  const state = createPresenceState({
    sample: () => sample,
    publish: ({ sequence, owner, foreground }) => published.push([sequence, owner?.user_id, foreground]),
    schedule: (run) => {
      repeat = run;
      return () => {};
    },
  });
  // Without an owner nothing is told, although the sample says the person is in front.
  state.refresh();
  state.select(ada);
  state.refresh();
  // Runs the repeat by hand in place of the timer, which gives the second message without any
  // change.
  repeat();
  sample = "inactive";
  state.refresh();
  // Nobody is in front now, so this repeat publishes nothing and uses up no sequence number.
  repeat();
  sample = "foreground";
  state.select(bob);
  state.select(ada);
  // Closing tells once more that nobody is in front, now without an owner. The select after it has
  // no effect.
  state.close();
  state.select(bob);
  expect(published).toEqual([
    [1, "ada", true],
    [2, "ada", true],
    [3, "ada", false],
    [4, "bob", true],
    [5, "ada", true],
    [6, undefined, false],
  ]);
});

describe("a Runtime", () => {
  let server: Server | undefined;
  afterEach(() => void server?.close());

  async function listen(postStatus: number) {
    const posts: unknown[] = [];
    server = createServer(async (request, response) => {
      const body = Buffer.concat(await request.toArray()).toString();
      if (request.url === "/health")
        response.end(JSON.stringify({ started_at: "2027-01-01T00:00:00Z", pid: 1 }));
      else {
        posts.push(JSON.parse(body));
        response.writeHead(postStatus).end();
      }
    });
    // Port 0 lets the system pick a free port, which is read from the address afterwards.
    await new Promise<void>((resolve) => server?.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    return { posts, connection: { url: `http://127.0.0.1:${port}`, token: "t" } };
  }

  // A 409 is taken as quietly as a success, and only the 500 is reported. Each status sees a
  // single post, since an answer, even a bad one, is not followed by another try.
  it.each([
    [204, []],
    [409, []],
    [500, [{ site: "main.desktop-presence.send" }]],
  ])("that answers %i", async (status, reported) => {
    const { posts, connection } = await listen(status);
    const report = vi.fn();
    await createPresencePublisher(async () => connection, { report })(presence);
    expect(posts).toEqual([{ ...presence, runtime_started_at: "2027-01-01T00:00:00Z" }]);
    expect(report.mock.calls.map(([, context]) => context)).toEqual(reported);
  });

  it("that is gone is asked a second time after a moment", async () => {
    // No program gets this port by chance.
    const gone = { url: "http://127.0.0.1:2", token: "t" };
    const { posts, connection } = await listen(204);
    const current = vi.fn(async () => gone);
    const report = vi.fn();
    // A signal that does not abort keeps timeouts out of this test, so the refused connection
    // alone decides the path.
    const deadline = () => new AbortController().signal;
    const publish = createPresencePublisher(current, { report, deadline });
    // Both attempts find the dead address, so the check fails for good and is reported as retried.
    await publish(presence);
    expect(report.mock.calls[0]?.[1]).toMatchObject({
      site: "main.desktop-presence.health",
      causeCode: "ECONNREFUSED",
      presenceHealth: { first_attempt: "transport", retried: true },
    });
    // The first lookup gives the dead address and the second the living server. The post arrives,
    // and the count of reports stays at the one from before.
    current.mockResolvedValueOnce(gone).mockResolvedValueOnce(connection);
    await publish(presence);
    expect(posts).toHaveLength(1);
    expect(report).toHaveBeenCalledTimes(1);
  });

  it("hears of the window and the computer's lock", async () => {
    const { posts, connection } = await listen(204);
    const listeners = new Map<string, () => void>();
    // One map serves the window and the power monitor, which works because their event names
    // differ.
    const events = { on: (name: string, listener: () => void) => void listeners.set(name, listener) };
    const window = { ...events, isVisible: () => true, isFocused: () => true, isMinimized: () => false };
    const watch = watchDesktopPresence(async () => connection);
    // Tells nothing yet: without a window the sample is in the background. The first message comes
    // from the refresh at the end of watch.
    watch.select(ada);
    watch.watch(
      window as unknown as HostWindow,
      { ...events, idleState: () => "active" } as unknown as HostPower,
    );
    await vi.waitFor(() => expect(posts).toMatchObject([{ sequence: 1, foreground: true }]));
    // The owner stays in the message and only the foreground flag falls, unlike at closing.
    listeners.get("lock-screen")?.();
    await vi.waitFor(() => expect(posts[1]).toMatchObject({ sequence: 2, owner: ada, foreground: false }));
  });
});

// Covers rounding down, rounding up at the half, and the cap that turns two hours into one.
it.each([
  [149, 100],
  [150, 200],
  [2 * 3_600_000, 3_600_000],
])("reports %i ms as %i", (elapsed, reported) => {
  let now = 0;
  const timing = presenceAttemptTiming(2000, 1000, () => now);
  now = elapsed;
  // A failure that is no timeout has no lateness, however long it took.
  timing.firstFailed(false);
  expect(timing.summary(false)).toMatchObject({ first_elapsed_ms: reported, deadline_late_ms: 0 });
});

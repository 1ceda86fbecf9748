/*
 * Runs private endpoints on real sockets in a fresh temporary folder and checks who can enter,
 * what is answered and what is cleaned up. It then tests the two users of such endpoints: the
 * metadata broker, which puts the account's token behind one, and the handoff, which posts an
 * address to the Runtime. The handoff meets a local HTTP server or a fake connection. The folder
 * and the changed environment are undone after each test.
 */
import { spawnSync } from "node:child_process";
import { chmod, lstat, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createEndpointHandoff } from "./handoff";
import { type EndpointProvider, startMetadataBroker } from "./metadata-broker";
import { allocatePrivateEndpoint, startPrivateEndpoint } from "./private-endpoint";

let folder: string;
beforeEach(async () => {
  // Unset, so that the places checked below don't depend on the environment in which the tests
  // run.
  vi.stubEnv("XDG_RUNTIME_DIR", undefined);
  folder = await mkdtemp(join(tmpdir(), "mivo-"));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

/** Sends the text and gives everything that comes back until the other side closes. */
const ask = (path: string, text: string) =>
  new Promise<string>((resolve, reject) => {
    let answer = "";
    // The client does not close after writing, so the promise settles only when the other side
    // ends the socket or an error comes.
    const socket = connect(path, () => socket.write(text));
    socket.setEncoding("utf8").on("data", (chunk) => {
      answer += chunk;
    });
    socket.on("end", () => resolve(answer)).on("error", reject);
  });

describe("a private endpoint", () => {
  it("lies in a folder that only this person can enter, and takes it away again", async () => {
    const endpoint = await startPrivateEndpoint(folder, async () => null);
    // The mask leaves the permission bits and drops the file type that the mode also holds.
    expect((await lstat(dirname(endpoint.path))).mode & 0o777).toBe(0o700);
    expect(await endpoint.socketReady()).toBe(true);
    // Two stops at once must both settle, and together leave the folder empty.
    await Promise.all([endpoint.stop(), endpoint.stop()]);
    expect(await endpoint.socketReady()).toBe(false);
    expect(await readdir(folder)).toEqual([]);
  });

  it("takes away what a killed process has left, and nothing else", async () => {
    const running = await startPrivateEndpoint(folder, async () => null);
    // Allocated but not started, so nothing listens there. The cleaning must still leave its
    // folder alone.
    const waiting = await allocatePrivateEndpoint(folder);
    const left = join(folder, "p-killed");
    await mkdir(left, { mode: 0o700 });
    // The child kills itself as soon as it listens. It gets no chance to remove its socket file,
    // so a dead one stays behind.
    const script = `require("node:net").createServer().listen(${JSON.stringify(join(left, "s"))}, () => process.kill(process.pid, "SIGKILL"))`;
    spawnSync(process.execPath, ["-e", script]);
    expect(await readdir(left)).toEqual(["s"]);
    // Starting one more endpoint is what sets off the cleaning.
    const next = await startPrivateEndpoint(folder, async () => null);
    const places = [running, waiting, next].map(({ path }) => basename(dirname(path)));
    expect((await readdir(folder)).sort()).toEqual(places.sort());
    await Promise.all([running.stop(), waiting.dispose(), next.stop()]);
  });

  it("refuses a runtime folder that others can enter", async () => {
    const runtimeDir = join(folder, "run");
    await mkdir(runtimeDir);
    // Mode 755 lets others read and enter, and that is enough for a given runtimeDir to be
    // refused.
    await chmod(runtimeDir, 0o755);
    const error = "Private endpoint directory is not owned by this user";
    await expect(allocatePrivateEndpoint(folder, { runtimeDir })).rejects.toThrow(error);
    // The same mode on the base folder does not stop an allocation.
    await chmod(folder, 0o755);
    await (await allocatePrivateEndpoint(folder)).dispose();
  });

  it("moves to the home folder when the path would be too long for a socket", async () => {
    // Makes the test's folder the home folder, so that the fallback lands where it is removed
    // afterwards.
    vi.stubEnv("HOME", folder);
    // With the folders around them, ninety letters go beyond the roughly one hundred bytes that a
    // Unix socket path can hold.
    const endpoint = await allocatePrivateEndpoint(join(folder, "x".repeat(90)));
    expect(endpoint.path.startsWith(join(folder, ".mivo-private/p-"))).toBe(true);
  });

  it("answers whoever knows the secret, once", async () => {
    const endpoint = await startPrivateEndpoint(folder, async (body) => [body]);
    const { path, secret } = endpoint;
    const line = (value: object) => `${JSON.stringify(value)}\n`;
    // Builds a line of exactly the given length with its newline: it measures the line with an
    // empty body and fills up the rest. As each x is one byte, characters and bytes agree.
    const longBody = (length: number) => {
      const empty = line({ secret, body: "" }).length;
      return line({ secret, body: "x".repeat(length - empty) });
    };
    // Each text has a connection of its own. Of two lines sent together only the first is
    // answered, and 256 bytes is the longest line accepted. A line of 257, an extra field and text
    // that is not JSON are among the four that get null.
    const answers = await Promise.all(
      [
        line({ secret, body: 1 }) + line({ secret, body: 2 }),
        longBody(256),
        longBody(257),
        line({ secret: "0".repeat(64), body: 1 }),
        line({ secret, body: 1, more: 1 }),
        "hello\n",
      ].map((text) => ask(path, text)),
    );
    const longest = JSON.parse(longBody(256)).body;
    expect(answers).toEqual(["[1]\n", `["${longest}"]\n`, ...Array(4).fill("null\n")]);
    await endpoint.stop();
  });

  it("serves sixteen clients at a time and lets go of silent ones", async () => {
    const endpoint = await startPrivateEndpoint(folder, async () => 1);
    // These clients send nothing, so they take up all sixteen places until the server closes them,
    // which their empty answers show.
    const silent = Array.from({ length: 16 }, () => ask(endpoint.path, ""));
    // The seventeenth may see an error or a close without an answer, and both count as being
    // turned away.
    expect(await ask(endpoint.path, "").catch(() => "refused")).toMatch(/^(?:refused)?$/);
    expect(await Promise.all(silent)).toEqual(Array(16).fill(""));
    await endpoint.stop();
  });
});

it("gives the Runtime the account's token, on a new socket when the old one was cleaned away", async () => {
  // Only runs the stop it is given. The broker puts its own function in this place, which closes
  // the endpoint afterwards.
  const lifetime = { stopAfterRuntime: (stop: () => Promise<void>) => stop() };
  let provider: EndpointProvider = () => Promise.reject();
  await startMetadataBroker(
    lifetime,
    folder,
    "https://api.test",
    async () => "token",
    (given) => {
      provider = given;
    },
  );
  const first = await provider();
  const models = ({ path, secret }: PrivateEndpointAddress, body = "models") =>
    ask(path, `${JSON.stringify({ secret, body })}\n`);
  expect(JSON.parse(await models(first))).toEqual({ platform_url: "https://api.test", token: "token" });
  expect(await models(first, "files")).toBe("null\n");
  // Takes the socket's path away while its server still listens, so the next call of the provider
  // finds it not ready.
  await rm(dirname(first.path), { recursive: true });
  // Two calls at once share one preparation and get the same new address, not a socket each.
  const [second, same] = await Promise.all([provider(), provider()]);
  expect(second.path).not.toBe(first.path);
  expect(same).toEqual(second);
  // Asks from within the Runtime's own stop, which shows that the endpoint still answers then.
  // Once the whole stop is done the path is gone, hence ENOENT.
  const runtimeStops = vi.fn(async () => void (await models(second)));
  await lifetime.stopAfterRuntime(runtimeStops);
  expect(runtimeStops).toHaveBeenCalled();
  await expect(models(second)).rejects.toThrow("ENOENT");
});

describe("the handoff of an endpoint", () => {
  const address = { path: "/s", secret: "0".repeat(64) };
  afterEach(() => void vi.useRealTimers());

  it("asks for a new connection once the Runtime no longer takes the token", async () => {
    const posts: unknown[] = [];
    const server = createServer(async (request, response) => {
      const { authorization } = request.headers;
      posts.push([authorization, JSON.parse(Buffer.concat(await request.toArray()).toString())]);
      // The old token gets a 401, and that answer leads the handoff to call rediscover and post
      // the same address again with the new one.
      response.writeHead(authorization === "Bearer new" ? 204 : 401).end();
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const handOff = createEndpointHandoff(
      async () => ({ url, token: "old" }),
      () => false,
      () => 0,
    );
    const onSettled = vi.fn();
    const rediscover = async () => ({ url, token: "new" });
    await handOff("/app/model-metadata-host", async () => address, rediscover, { onSettled }).done;
    expect(posts).toEqual([
      ["Bearer old", address],
      ["Bearer new", address],
    ]);
    expect(onSettled).toHaveBeenCalledTimes(1);
    server.close();
  });

  it.each([
    ["three times", false, 3],
    ["five times after a wake", true, 5],
  ])("is tried %s", async (_, woke, attempts) => {
    vi.useFakeTimers();
    // Fails each time, so the number of lookups equals the number of attempts.
    const connection = vi.fn(async (): Promise<ConnectionResult> => ({ error: "no Runtime" }));
    const handOff = createEndpointHandoff(
      connection,
      () => false,
      () => 0,
    );
    const { done } = handOff("/app/model-metadata-host", async () => address, undefined, {
      wake: () => woke,
    });
    // Attached before the timers run, so that the rejection has a handler when it comes and is not
    // reported as unhandled.
    const failed = expect(done).rejects.toThrow("Runtime unavailable for private endpoint handoff");
    // Lets the waits between attempts pass without real time.
    await vi.runAllTimersAsync();
    await failed;
    expect(connection).toHaveBeenCalledTimes(attempts);
  });

  it("ends quietly when it is cancelled or Mivo quits", async () => {
    // This connection does not settle, so only the cancel can end the handoff, and done then
    // resolves instead of failing.
    const never = createEndpointHandoff(
      () => new Promise(() => {}),
      () => false,
      () => 0,
    )("/app/model-metadata-host", async () => address);
    never.cancel();
    await never.done;
    // The second function says true here. With it the connection's error ends the handoff quietly,
    // while the same kind of error above led to retries and a failure.
    const quitting = createEndpointHandoff(
      async () => ({ error: "Mivo is quitting" }),
      () => true,
      () => 0,
    );
    await quitting("/app/model-metadata-host", async () => address).done;
  });
});

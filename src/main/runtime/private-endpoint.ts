import { randomBytes } from "node:crypto";
import { lstat, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import { connect, createServer, type Socket } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { secretsEqual } from "@mivo/node/secrets-equal";
import { type JsonValue, JsonValueSchema } from "@mivo/shared/values/json";
import { z } from "zod";
import { isMissingFileError, type MainReportContext, reportMainError } from "../process/errors";

// A way from the Runtime back to this process that nobody else on the computer can take: a socket in a folder that
// only this person can enter, and a secret that only the Runtime is told.

/** The shortest limit that a system sets for the path of a socket. */
const MAX_SOCKET_PATH_BYTES = 100;
const NOT_PRIVATE = "Private endpoint directory is not owned by this user";

export interface PrivateEndpoint {
  readonly path: string;
  readonly secret: string;
  dispose(): Promise<void>;
  /** Makes the folder again after somebody cleaned it away. */
  restore(): Promise<void>;
  /** Whether the socket is still in its place. */
  socketReady(): Promise<boolean>;
}

interface EndpointOptions {
  readonly platform?: NodeJS.Platform;
  readonly runtimeDir?: string | undefined;
}

export async function allocatePrivateEndpoint(
  fallbackFolder: string,
  { platform = process.platform, runtimeDir }: EndpointOptions = {},
): Promise<PrivateEndpoint> {
  const secret = randomBytes(32).toString("hex");
  if (platform === "win32") {
    const path = `\\\\.\\pipe\\mivo-private-${randomBytes(24).toString("hex")}`;
    return { path, secret, dispose: async () => {}, restore: async () => {}, socketReady: async () => true };
  }
  const folder = await makePrivateFolder(fallbackFolder, runtimeDir ?? process.env.XDG_RUNTIME_DIR);
  const path = join(folder, "s");
  return {
    path,
    secret,
    dispose: () => rm(folder, { recursive: true, force: true }),
    async restore() {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await assertPrivateDirectory(folder, true);
    },
    async socketReady() {
      try {
        await assertPrivateDirectory(folder, true);
        return (await lstat(path)).isSocket();
      } catch (error) {
        if (isMissingFileError(error)) return false;
        throw error;
      }
    },
  };
}

const isTooLong = (folder: string): boolean => Buffer.byteLength(join(folder, "s")) > MAX_SOCKET_PATH_BYTES;

async function makePrivateFolder(fallbackFolder: string, runtimeDir: string | undefined): Promise<string> {
  const wanted = runtimeDir ?? fallbackFolder;
  const base = isTooLong(join(wanted, "p-123456")) ? join(homedir(), ".mivo-private") : wanted;
  await mkdir(base, { recursive: true, mode: 0o700 });
  await assertPrivateDirectory(base, base !== fallbackFolder);
  await removeLeftFolders(base);
  const folder = await mkdtemp(join(base, "p-"));
  try {
    await assertPrivateDirectory(folder, true);
    if (isTooLong(folder)) throw new Error("Private endpoint path is too long");
    return folder;
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

const OWN_FOLDER = /^p-[A-Za-z0-9]{6}$/;
/** Somebody may be about to open a socket in an empty folder. */
const EMPTY_MS = 24 * 60 * 60_000;

/** A process that was killed could not take its folder away. */
async function removeLeftFolders(base: string): Promise<void> {
  const names = (await readdir(base)).filter((name) => OWN_FOLDER.test(name));
  await Promise.all(
    names.map(async (name) => {
      const folder = join(base, name);
      try {
        if (await isLeft(folder)) await rm(folder, { recursive: true });
      } catch {
        // It is somebody else's, or gone.
      }
    }),
  );
}

async function isLeft(folder: string): Promise<boolean> {
  await assertPrivateDirectory(folder, true);
  const files = await readdir(folder);
  if (files.length === 0) return Date.now() - (await lstat(folder)).mtimeMs > EMPTY_MS;
  return files.length === 1 && files[0] === "s" && !(await isAnswered(join(folder, "s")));
}

const isAnswered = (path: string): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect(path);
    socket.once("connect", () => {
      socket.destroy();
      resolve(true);
    });
    socket.once("error", (error) => resolve(!("code" in error && error.code === "ECONNREFUSED")));
  });

/** Looks at the entry itself: a link could lead to somebody else's folder. */
async function assertPrivateDirectory(folder: string, mustBeClosed: boolean): Promise<void> {
  const entry = await lstat(folder);
  const isClosed = (entry.mode & 0o777) === 0o700;
  if (!entry.isDirectory() || entry.uid !== process.getuid?.() || (mustBeClosed && !isClosed))
    throw new Error(NOT_PRIVATE);
}

export const PrivateEndpointRequestSchema = z.strictObject({
  secret: z.string().max(128),
  body: JsonValueSchema,
});

const MAX_CLIENTS = 16;
const IDLE_MS = 2000;
const MAX_LINE_CHARACTERS = 256;

export interface RunningEndpoint {
  readonly path: string;
  readonly secret: string;
  socketReady(): Promise<boolean>;
  stop(): Promise<void>;
}

/** Answers one line with one line. Whoever does not know the secret gets null. */
export async function startPrivateEndpoint(
  fallbackFolder: string,
  answer: (body: JsonValue) => Promise<JsonValue>,
  platform: NodeJS.Platform = process.platform,
): Promise<RunningEndpoint> {
  const endpoint = await allocatePrivateEndpoint(fallbackFolder, { platform });
  const context: MainReportContext = { site: "main.private-endpoint" };
  const report = (error: unknown) => reportMainError(error, context);
  const clients = new Set<Socket>();

  const answerLine = async (line: string): Promise<JsonValue> => {
    try {
      const { secret, body } = PrivateEndpointRequestSchema.parse(JSON.parse(line));
      return secretsEqual(secret, endpoint.secret) ? await answer(body) : null;
    } catch {
      return null;
    }
  };

  // Half open: a client may end its side once it has asked.
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    if (clients.size >= MAX_CLIENTS) {
      socket.destroy();
      return;
    }
    clients.add(socket);
    socket.on("close", () => clients.delete(socket));
    socket.on("error", report);
    socket.setTimeout(IDLE_MS, () => socket.destroy());
    let text = "";
    const read = async (chunk: string) => {
      text += chunk;
      const end = text.indexOf("\n");
      const isTooLong = (end === -1 ? text.length : end + 1) > MAX_LINE_CHARACTERS;
      if (!isTooLong && end === -1) return;
      socket.off("data", read);
      const reply = isTooLong ? null : await answerLine(text.slice(0, end));
      if (!socket.destroyed) socket.end(`${JSON.stringify(reply)}\n`);
    };
    socket.setEncoding("utf8").on("data", read);
  });

  try {
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject).listen(endpoint.path, () => {
        server.off("error", reject).on("error", report);
        resolve();
      });
    });
  } catch (error) {
    await endpoint.dispose();
    throw error;
  }

  const stop = async () => {
    const closed = new Promise<void>((resolve) => server.close(() => resolve()));
    for (const client of clients) client.destroy();
    await closed;
    await endpoint.dispose();
  };
  let stopping: Promise<void> | undefined;
  return {
    path: endpoint.path,
    secret: endpoint.secret,
    socketReady: endpoint.socketReady,
    stop() {
      stopping ??= stop();
      return stopping;
    },
  };
}

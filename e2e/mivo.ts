import { type ChildProcess, spawn } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { type ControlClient, connectControl } from "../platform/desktop-host/src/control-client";
import { findDaemon } from "../platform/runtime/src/command-line/daemon-process";
import type {} from "../src/web/device/bridge";

const root = join(import.meta.dirname, "..");

export interface RunningMivo {
  /** The page of the main window, in the browser window it really runs in. */
  readonly page: Page;
  /** What the desktop shows of Mivo beside its page: dialogs, menus, notifications, opened addresses. */
  readonly desktop: ControlClient;
  /** Everything the application wrote to its output so far. */
  output(): string;
  /** Where its Runtime keeps everything. */
  runtimeFolder(): Promise<string>;
  /** Ends its Runtime at once, as a crash would. */
  killRuntime(): Promise<void>;
  /** The exit code, once the application has ended. */
  readonly exited: Promise<number | null>;
  stop(): Promise<void>;
}

export interface StartOptions {
  /** Keep a person's folder from one start to the next; a fresh one is made and removed otherwise. */
  readonly data?: string;
  /** The application's own arguments. */
  readonly appArguments?: readonly string[];
  /** Where the makers' online services answer. Without it nobody does. */
  readonly services?: string;
  /** Another application folder than this repository. */
  readonly appPath?: string;
}

type Account = () => Promise<string>;

const running = new Set<Account>();
/** What the applications showed in the end that were stopped since the last test. */
let ended: string[] = [];

/** What to tell of a test that failed: what each of its applications shows. */
export async function tellOfMivo(): Promise<string> {
  return [...ended, ...(await Promise.all([...running].map((account) => account())))].join("\n\n");
}

export function forgetEnded(): void {
  ended = [];
}

/** Starts the whole application headless, as a new user has it. */
export async function startMivo({
  data,
  appArguments = [],
  services = "http://127.0.0.1:9",
  appPath = root,
}: StartOptions = {}): Promise<RunningMivo> {
  const folder = data ?? (await mkdtemp(join(tmpdir(), "mivo-e2e-")));
  const socket =
    process.platform === "win32" ? `\\\\.\\pipe\\mivo-${process.pid}-${Date.now()}` : join(folder, "control");
  // A new user has none of the AI apps, and none of the settings, of whoever runs the tests.
  const home = join(folder, "home");
  await mkdir(home, { recursive: true });
  const host = spawn(
    process.execPath,
    [
      join(root, "dist/desktop-host/desktop-host.js"),
      "--headless",
      "--devtools-port",
      "0",
      "--control",
      socket,
      "--data",
      folder,
      appPath,
      ...appArguments,
      `--platform-url=${services}`,
      `--relay-url=${services}`,
    ],
    { stdio: ["ignore", "pipe", "pipe"], env: { ...process.env, HOME: home, MIVO_DEV_SERVICES: services } },
  );
  let output = "";
  for (const stream of [host.stdout, host.stderr]) stream.on("data", (text) => (output += text));
  const exited = new Promise<number | null>((resolve) => host.once("exit", resolve));

  const runtimeFolder = async () => {
    const installations = join(folder, "app-data");
    const [installation = ""] = await readdir(installations);
    return join(installations, installation, "runtime");
  };
  const killRuntime = async () => {
    // One that has just ended leaves its record behind, with an id that may be another program's by now.
    const daemon = async () => {
      const found = await findDaemon(await runtimeFolder());
      if (!found) throw new Error("There is no Runtime.");
      return found;
    };
    process.kill((await untilReady(host, daemon, () => output)).pid, "SIGKILL");
  };

  let desktop: ControlClient | undefined;
  let browser: Browser | undefined;
  const account = async () => {
    const log = await runtimeFolder()
      .then((folder) => readFile(join(folder, "runtime.log"), "utf8"))
      .catch(() => "");
    const ending = host.exitCode ?? host.signalCode;
    return [
      ...(await accountOf(browser?.contexts().flatMap((context) => context.pages())[0])),
      "The end of its Runtime's log:",
      ...lastLines(log, 10),
      `The application ${ending === null ? "runs" : `has ended (${ending})`}. The end of its output:`,
      ...lastLines(output, 20),
    ].join("\n");
  };
  running.add(account);
  const stop = async () => {
    if (running.delete(account)) ended.push(await account());
    await desktop?.send("quit").catch(() => {});
    desktop?.close();
    await browser?.close().catch(() => {});
    // Longer than Mivo takes where all that it stops hangs. The next one on this data finds its end.
    const kill = setTimeout(() => host.kill("SIGKILL"), 20_000);
    await exited;
    clearTimeout(kill);
    if (!data) await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  };
  try {
    desktop = await untilReady(
      host,
      () => connectControl(socket),
      () => output,
    );
    const { devtools } = await desktop.send("state");
    if (!devtools) throw new Error("The desktop host offers no developer tools.");
    // Else each file that a test chooses takes its way through here.
    browser = await chromium.connectOverCDP(devtools, { isLocal: true });
    const page = browser.contexts().flatMap((context) => context.pages())[0];
    if (!page) throw new Error("Mivo opened no window.");
    // As long as tests wait for anything else.
    page.setDefaultTimeout(90_000);
    await page.waitForSelector("#root > *");
    return { page, desktop, output: () => output, runtimeFolder, killRuntime, exited, stop };
  } catch (error) {
    await stop();
    throw new Error(`Mivo did not start.\n${output}`, { cause: error });
  }
}

async function accountOf(page: Page | undefined): Promise<readonly string[]> {
  const text = await page?.locator("body").innerText({ timeout: 5_000 }).catch(String);
  return [`Mivo's page at ${page?.url()}:`, ...lastLines(text, 60)];
}

const lastLines = (text = "", count: number) =>
  text
    .split(/\s*\n\s*/)
    .filter(Boolean)
    .slice(-count);

/** Tries until the application answers; one that has ended will not. */
async function untilReady<T>(
  host: ChildProcess,
  attempt: () => Promise<T>,
  output: () => string,
): Promise<T> {
  const deadline = Date.now() + 60_000;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (host.exitCode !== null || Date.now() > deadline) throw new Error(output(), { cause: error });
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }
}

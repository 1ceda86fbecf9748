import { spawn } from "node:child_process";
import { once } from "node:events";
import { CursorLoginUrlSchema } from "@mivo/shared/engines/contract";
import { type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import { AI_APPS } from "../harness/apps";
import { appEnvironment, findCommand } from "../harness/environment";
import { probeApp } from "../harness/probe";
import type { Terminal } from "./command-line";

// The application signs people in to AI apps through these, in the environment in which the daemon runs the apps.

/** What the app's own command takes for it. */
const LOGIN_ARGUMENTS: Readonly<Partial<Record<EngineId, readonly string[]>>> = {
  claude: ["auth", "login"],
  codex: ["login"],
  // Mivo shows the code; the other way needs a browser that comes back to the app.
  copilot: ["login", "--device-code"],
  cursor: ["login"],
  opencode: ["auth", "login"],
  antigravity: ["login"],
};

export async function runHarnessCommand(
  [action, name, ...options]: readonly string[],
  terminal: Terminal,
): Promise<number | null> {
  const { data: id } = EngineIdSchema.safeParse(name);
  if (id === undefined || (action !== "login" && action !== "status")) return null;
  if (options.includes("--json")) return id === "cursor" ? runCursor(action, terminal) : null;
  if (action === "login") return logIn(id, terminal);
  const isSignedIn = await readSignedIn(id, terminal);
  terminal.write(isSignedIn ? "signed in" : "signed out");
  return isSignedIn ? 0 : 1;
}

async function readSignedIn(id: EngineId, { environment }: Terminal): Promise<boolean> {
  const { path, signedIn, diagnostic } = await probeApp(AI_APPS[id], environment);
  if (path === null) throw new Error(`${AI_APPS[id].command} is not installed`);
  if (signedIn === null) throw new Error(diagnostic ?? `${AI_APPS[id].command} does not say`);
  return signedIn;
}

function loginCommand(id: EngineId, { environment }: Terminal) {
  const args = LOGIN_ARGUMENTS[id];
  if (!args) throw new Error(`${AI_APPS[id].command} has no sign-in`);
  const path = findCommand(AI_APPS[id].command, environment);
  if (path === null) throw new Error(`${AI_APPS[id].command} is not installed`);
  return { path, args, env: appEnvironment(environment) };
}

/** The app talks to the person itself. */
async function logIn(id: EngineId, terminal: Terminal): Promise<number> {
  const { path, args, env } = loginCommand(id, terminal);
  const [code] = await once(spawn(path, args, { env, stdio: "inherit" }), "exit");
  return code ?? 1;
}

/** Tells in lines of JSON where the person signs in to Cursor, and who is signed in then. */
async function runCursor(action: "login" | "status", terminal: Terminal): Promise<number> {
  const tell = (frame: object) => terminal.write(JSON.stringify({ auth: "cursor_sdk", ...frame }));
  if (action === "login") {
    const { path, args, env } = loginCommand("cursor", terminal);
    const child = spawn(path, args, {
      // The application opens the page itself.
      env: { ...env, NO_OPEN_BROWSER: "1" },
      stdio: ["ignore", "pipe", "inherit"],
    });
    const ended = once(child, "exit");
    let output = "";
    let hasTold = false;
    child.stdout.setEncoding("utf8").on("data", (chunk: string) => {
      if (hasTold) return;
      output += chunk;
      // An address is whole once something follows it.
      const url = output.match(/https:\/\/\S+(?=\s)/g)?.find(isSignInPage);
      if (url === undefined) return;
      hasTold = true;
      tell({ type: "login_url", url });
    });
    const [code] = await ended;
    if (code !== 0) {
      tell({ type: "error", message: "The sign-in did not finish" });
      return 1;
    }
  }
  tell({ type: "status", status: (await readSignedIn("cursor", terminal)) ? "signed_in" : "signed_out" });
  return 0;
}

const isSignInPage = (address: string): boolean => CursorLoginUrlSchema.safeParse(address).success;

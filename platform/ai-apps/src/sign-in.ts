import { randomBytes } from "node:crypto";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import { ENDPOINTS } from "@mivo/shared/bridge/endpoints";
import {
  ANTIGRAVITY_SIGN_IN_EXPIRY,
  ANTIGRAVITY_SIGN_IN_MALFORMED,
  ANTIGRAVITY_SIGN_IN_REFUSAL,
  antigravitySignInReply,
} from "@mivo/shared/engines/antigravity-sign-in";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { Condition } from "./condition";

// How each app signs a person in: what it prints, what it waits for, how it ends.

export interface Terminal {
  write(text: string): void;
  writeError(text: string): void;
  readonly input: NodeJS.ReadableStream;
  /** How long an app that waits for the browser takes to see that the person is done. */
  readonly browserMs: number;
  /** The app's arguments hold --json. */
  readonly json: boolean;
}

/** Answers with the exit code; 0 means signed in. */
type SignIn = (terminal: Terminal, outcome: Condition["sign_in"]) => Promise<number>;

const secret = () => randomBytes(16).toString("hex");

/** The next line that the person types or pastes, or null when the input ends. */
async function readLine(input: NodeJS.ReadableStream): Promise<string | null> {
  const lines = createInterface({ input });
  try {
    for await (const line of lines) return line.trim();
    return null;
  } finally {
    lines.close();
  }
}

async function waitForBrowser({ browserMs, writeError }: Terminal, outcome: Condition["sign_in"]) {
  await sleep(browserMs);
  if (outcome === "accepted") return true;
  writeError(
    outcome === "timeout" || outcome === "expired"
      ? `The sign-in did not answer within ${browserMs / 1000} s\n`
      : "error: login was not accepted\n",
  );
  return false;
}

const inBrowser =
  (greeting: () => string): SignIn =>
  async (terminal, outcome) => {
    terminal.write(greeting());
    return (await waitForBrowser(terminal, outcome)) ? 0 : 1;
  };

/** Four letters or digits, a hyphen, four more. */
const deviceCode = () =>
  secret()
    .slice(0, 8)
    .toUpperCase()
    .replace(/(.{4})/, "$1-");

const claude: SignIn = async (terminal, outcome) => {
  const state = secret();
  terminal.write(
    `Open this page to sign in:\nhttps://127.0.0.1/oauth/authorize?code=true&state=${state}\nPaste the code here (any two words joined by #) > `,
  );
  const code = await readLine(terminal.input);
  if (outcome === "accepted" && code && /^[^\s#]+#[^\s#]+$/.test(code)) {
    terminal.write("\nSigned in.\n");
    return 0;
  }
  terminal.writeError("\nerror: login was not accepted\n");
  return 1;
};

const antigravity: SignIn = async (terminal, outcome) => {
  const state = secret();
  const refuse = (answer: object) => {
    terminal.writeError(`${JSON.stringify(answer)}\n`);
    return 1;
  };
  terminal.write(
    `Open this page to sign in:\nhttps://127.0.0.1/o/oauth2/v2/auth?client_id=scripted&state=${state}\nPaste the code here (any word):\n`,
  );
  if (outcome === "expired") return refuse(ANTIGRAVITY_SIGN_IN_EXPIRY);
  if (outcome === "timeout") return (await waitForBrowser(terminal, outcome)) ? 0 : 1;
  const reply = antigravitySignInReply((await readLine(terminal.input)) ?? "", state);
  if (reply === null || outcome === "malformed") return refuse(ANTIGRAVITY_SIGN_IN_MALFORMED);
  if (outcome === "refused") return refuse(ANTIGRAVITY_SIGN_IN_REFUSAL);
  terminal.write("Signed in.\n");
  return 0;
};

const cursor: SignIn = async (terminal, outcome) => {
  const url = `https://${ENDPOINTS.cursorSignInHost}/loginDeepControl?challenge=${secret()}`;
  const frame = (fields: object) => terminal.write(`${JSON.stringify({ auth: "cursor_sdk", ...fields })}\n`);
  if (terminal.json) frame({ type: "login_url", url });
  else terminal.write(`Open this page to sign in:\n${url}\n`);
  const accepted = await waitForBrowser(terminal, outcome);
  if (terminal.json && accepted) frame({ type: "status", status: "signed_in" });
  if (terminal.json && !accepted) frame({ type: "error", message: "Login was not accepted" });
  return accepted ? 0 : 1;
};

const PROVIDERS = ["OpenCode", "Anthropic", "OpenAI", "Other"];

/** Draws a list that the arrow keys move through, then asks for a key: all with cursor movements. */
const opencode: SignIn = async (terminal, outcome) => {
  let chosen = 0;
  const draw = () =>
    terminal.write(
      PROVIDERS.map((name, index) => `\x1b[2K${index === chosen ? "●" : "○"} ${name}\n`).join(""),
    );
  terminal.write("Select a provider\n");
  draw();
  let key: string | null = null;
  for await (const chunk of terminal.input) {
    for (const press of String(chunk).match(/\x1b\[[A-D]|[\s\S]/g) ?? []) {
      if (press === "\r" || press === "\n") {
        if (key === null) {
          key = "";
          terminal.write(`Enter your ${PROVIDERS[chosen]} key: `);
        } else if (key !== "") {
          const accepted = outcome === "accepted";
          terminal.write(accepted ? "\nLogin successful\n" : "\nThe key was not accepted\n");
          return accepted ? 0 : 1;
        }
      } else if (key !== null) {
        key += press;
        terminal.write("▪");
      } else if (press === "\x1b[A" || press === "\x1b[B") {
        chosen = Math.min(Math.max(chosen + (press === "\x1b[B" ? 1 : -1), 0), PROVIDERS.length - 1);
        terminal.write(`\x1b[${PROVIDERS.length}A`);
        draw();
      }
    }
  }
  return 1;
};

/** Mistral Vibe has no sign-in of its own: it reads a key from its settings. */
export const SIGN_INS: Readonly<Record<EngineId, SignIn | null>> = {
  claude,
  codex: inBrowser(() => `Open this page to sign in:\nhttps://127.0.0.1/oauth/authorize?state=${secret()}\n`),
  copilot: inBrowser(
    () => `First copy your one-time code: ${deviceCode()}\nThen open https://127.0.0.1/login/device\n`,
  ),
  cursor,
  opencode,
  antigravity,
  vibe: null,
};

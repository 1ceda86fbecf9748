// Stands between the Runtime and an AI app, and keeps what they say to each other in a form that a test can replay:
// node record-ai-app.mjs FOLDER NAME COMMAND [ARGUMENT…]
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { appendFileSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";

const [folder, name, command, ...args] = process.argv.slice(2);
// Behind the Runtime's fence each app has the same process id.
const file = join(folder, `${name}-${randomUUID()}.jsonl`);
/** What stands for the places and the names of this run; some apps leave out the first slash. */
const stands = new Map([
  [process.cwd().slice(1), "home/ana/plans"],
  [homedir().slice(1), "home/ana"],
]);

const UNREAD = ["authMethods", "availableCommands", "models", "toolResponse"];
const MAX_TEXT = 300;

/** Leaves out what the Runtime does not read, and the ends of long texts. */
const shortened = (key, value) => {
  if (UNREAD.includes(key)) return undefined;
  if (typeof value === "string") return value.slice(0, MAX_TEXT);
  if (!["options", "availableModes"].includes(key) || !Array.isArray(value)) return value;
  return value.map((offered) => ({ ...offered, description: undefined }));
};

/** Of the Runtime's words only the messages: the others hold keys and addresses. */
function keep(from, line) {
  const message = JSON.parse(line);
  const { id, method, params, result } = message;
  if (params?.update?.sessionUpdate === "available_commands_update") return;
  if (result?.sessionId) stands.set(result.sessionId, "conversation");
  const text = method === "session/prompt" ? params.prompt.at(-1).text : undefined;
  const kept = from === "app" ? { ...message, jsonrpc: undefined } : { id, method, text };
  const written = [...stands].reduce(
    (soFar, [real, stand]) => soFar.replaceAll(real, stand),
    JSON.stringify({ from, ...kept }, shortened),
  );
  mkdirSync(folder, { recursive: true });
  appendFileSync(file, `${written}\n`);
}

const app = spawn(command, args, { stdio: ["pipe", "pipe", "inherit"] });
createInterface({ input: process.stdin })
  .on("line", (line) => {
    keep("runtime", line);
    app.stdin.write(`${line}\n`);
  })
  .on("close", () => app.stdin.end());
createInterface({ input: app.stdout }).on("line", (line) => {
  if (line.startsWith("{")) keep("app", line);
  process.stdout.write(`${line}\n`);
});
app.on("exit", (code) => process.exit(code ?? 1));

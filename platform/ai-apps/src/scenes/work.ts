import { spawn } from "node:child_process";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { ContentBlock } from "@agentclientprotocol/sdk";
import { RUNTIME_SERVER } from "@mivo/shared/tools/tables";
import { addFolderModel } from "../folder-models";
import { callMcpTool } from "../mcp";
import { SALES_NOTE, SALES_PAGE, SALES_TABLE } from "../sales";
import { type Turn, TurnOver, textContent } from "../turn";
import { change } from "./change-file";
import type { Scene } from "./scene";

const OUTPUT_LIMIT = 100_000;

/** Runs a command as the person's shell would, and shows its output while it comes. */
async function runCommand(turn: Turn, command: string): Promise<void> {
  await turn.use("execute", command, async (progress) => {
    const child = spawn(command, { shell: true, cwd: turn.cwd, stdio: ["ignore", "pipe", "pipe"] });
    const stop = () => child.kill("SIGKILL");
    turn.signal.addEventListener("abort", stop, { once: true });
    let output = "";
    const read = (chunk: Buffer) => {
      output = (output + chunk).slice(-OUTPUT_LIMIT);
      void progress([textContent(output)]);
    };
    child.stdout.on("data", read);
    child.stderr.on("data", read);
    const code = await new Promise<number | null>((done, fail) => {
      child.on("error", fail);
      child.on("close", done);
    }).finally(() => turn.signal.removeEventListener("abort", stop));
    if (turn.signal.aborted) throw new TurnOver("cancelled");
    if (code !== 0) throw new Error(`${output}\nExit code ${code}`.trim());
    return { content: [textContent(output)], output: { exitCode: code, output } };
  });
}

async function callConnected(
  turn: Turn,
  call: readonly (string | undefined)[],
  asks: boolean,
): Promise<void> {
  const [server = "", tool = "", input = "{}"] = call;
  const args = JSON.parse(input) as Record<string, unknown>;
  const name = `mcp__${server}__${tool}`;
  const { content } = await turn.call(
    { name, title: name, input: args },
    "other",
    () => callMcpTool(turn.mcpServers, server, tool, args, turn.signal),
    { asks },
  );
  const text =
    content[0]?.type === "content" && content[0].content.type === "text" && content[0].content.text;
  await turn.say(`The tool answered:\n\n\`\`\`\n${text || "nothing"}\n\`\`\`\n`);
}

async function changeAndTell(
  turn: Turn,
  action: "write" | "edit",
  name: string,
  next: (old: string) => string,
): Promise<void> {
  const isDone = await change(turn, action, name, next);
  const deed = action === "write" ? "I wrote" : "I changed";
  await turn.say(isDone ? `${deed} \`${basename(name)}\`.` : `There is no file ${name} here.`);
}

async function search(folder: string, text: string): Promise<string[]> {
  const found: string[] = [];
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const stats = await stat(path).catch(() => null);
    if (!stats?.isFile() || stats.size > 1_000_000) continue;
    const lines = (await readFile(path, "utf8")).split("\n");
    lines.forEach((line, index) => {
      if (line.includes(text)) found.push(`${name}:${index + 1}: ${line.trim()}`);
    });
  }
  return found;
}

/** Says of a file that came with a message what an app can know of it. */
async function describeFile(block: ContentBlock): Promise<string> {
  if (block.type === "image")
    return `- a picture, ${block.mimeType}, ${Buffer.byteLength(block.data, "base64")} bytes`;
  if (block.type !== "resource_link") return `- something else: ${block.type}`;
  const { size } = await stat(fileURLToPath(block.uri));
  return `- the file \`${block.name}\`, ${size} bytes`;
}

/** Work with files, commands, pages and connected tools. */
export const WORK: readonly Scene[] = [
  {
    usage: "offer <model>",
    shows: "an app that has a further model for this folder, from its next start on",
    pattern: /^offer (.+)$/i,
    play: async (turn, [, name = ""]) => {
      addFolderModel(turn.cwd, name);
      await turn.say(`Here I can also work with ${name}.`);
    },
  },
  {
    usage: "read <file>",
    shows: "a file being read",
    pattern: /^read (\S+)$/i,
    play: async (turn, [, name = ""]) => {
      const path = resolve(turn.cwd, name);
      await turn.use(
        "read",
        path,
        async () => {
          const text = await readFile(path, "utf8");
          return { content: [textContent(text)], output: { lines: text.split("\n").length } };
        },
        { path },
      );
      await turn.say(`I have read \`${name}\`.`);
    },
  },
  {
    usage: "<n> steps[, <n> per second]",
    shows: "long work, a file read after the other",
    pattern: /^(\d+) steps(?:, (\d+) per second)?$/i,
    play: async (turn, [, count = "0", perSecond = "5"]) => {
      for (let step = 1; step <= Number(count); step += 1) {
        const path = resolve(turn.cwd, `page-${step}.md`);
        await turn.use("read", path, async () => ({ content: [textContent(`Page ${step}`)] }), { path });
        await turn.pause(1000 / Number(perSecond));
      }
      await turn.say(`I have read ${count} pages.`);
    },
  },
  {
    usage: "files",
    shows: "what came with your message",
    pattern: /^files$/i,
    play: async (turn) => {
      const lines = await Promise.all(turn.files.map(describeFile));
      await turn.say(lines.length > 0 ? lines.join("\n") : "No file came with your message.");
    },
  },
  {
    usage: "need <file>",
    shows: "a request for a file that the app cannot open",
    pattern: /^need (.+)$/i,
    play: async (turn, [, name = ""]) => {
      await callMcpTool(turn.mcpServers, RUNTIME_SERVER, "request_file", { name }, turn.signal);
      await turn.say(`I cannot open ${name} where it lies.`);
    },
  },
  {
    usage: "write <file>: <text>",
    shows: "a file being written",
    pattern: /^write (\S+): (.+)$/i,
    play: (turn, [, name = "", text = ""]) => changeAndTell(turn, "write", name, () => `${text}\n`),
  },
  {
    usage: "show sales",
    shows: "a page, a note and a table, written and linked in the answer",
    pattern: /^(?:@\w+ )?(?:show sales|can you show me our sales\b.*)$/i,
    play: async (turn) => {
      const files = { "sales.html": SALES_PAGE, "sales.md": SALES_NOTE, "sales.csv": SALES_TABLE };
      for (const [name, text] of Object.entries(files)) await change(turn, "write", name, () => text);
      await turn.say(
        "Sales grew every month.\n\n[Sales in pictures](sales.html)\n\n[What stands out](sales.md)\n\n[All numbers](sales.csv)\n",
      );
    },
  },
  {
    usage: "edit <file>: <text>",
    shows: "a line added to a file, with the difference",
    pattern: /^edit (\S+): (.+)$/i,
    play: (turn, [, name = "", text = ""]) =>
      changeAndTell(
        turn,
        "edit",
        name,
        (old) => `${old}${old === "" || old.endsWith("\n") ? "" : "\n"}${text}\n`,
      ),
  },
  {
    usage: "delete <file>",
    shows: "a file being deleted",
    pattern: /^delete (\S+)$/i,
    play: async (turn, [, name = ""]) => {
      const path = resolve(turn.cwd, name);
      await turn.use(
        "delete",
        path,
        async () => {
          await rm(path);
          return { content: [] };
        },
        { path },
      );
      await turn.say(`I deleted \`${name}\`.`);
    },
  },
  {
    usage: "search <text>",
    shows: "a search in the folder's files",
    pattern: /^search (.+)$/i,
    play: async (turn, [, text = ""]) => {
      let count = 0;
      await turn.use("search", text, async () => {
        const found = await search(turn.cwd, text);
        count = found.length;
        return { content: [textContent(found.join("\n"))] };
      });
      await turn.say(count === 1 ? "I found it in one place." : `I found it in ${count} places.`);
    },
  },
  {
    usage: "run <command>",
    shows: "a command with its output",
    pattern: /^run (.+)$/i,
    play: async (turn, [, command = ""]) => {
      await runCommand(turn, command);
      await turn.say("The command is done.");
    },
  },
  {
    usage: "fetch <address>",
    shows: "a web page being read",
    pattern: /^fetch (https?:\S+)$/i,
    play: async (turn, [, url = ""]) => {
      await turn.use("fetch", url, async () => {
        const response = await fetch(url, { signal: turn.signal });
        const text = await response.text();
        return { content: [textContent(text.slice(0, OUTPUT_LIMIT))], output: { status: response.status } };
      });
      await turn.say("I have read the page.");
    },
  },
  {
    usage: "use <server> <tool> {…}",
    shows: "a call of a connected tool with these arguments",
    pattern: /^use (\S+) (\S+)(?: (\{.*\}))?$/i,
    play: (turn, [, ...call]) => callConnected(turn, call, false),
  },
  {
    usage: "ask to use <server> <tool> {…}",
    shows: "the same, once the person allows it",
    pattern: /^ask to use (\S+) (\S+)(?: (\{.*\}))?$/i,
    play: (turn, [, ...call]) => callConnected(turn, call, true),
  },
];

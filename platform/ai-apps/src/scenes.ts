import { spawn } from "node:child_process";
import { readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { type ContentBlock, type PlanEntry, RequestError, type StopReason } from "@agentclientprotocol/sdk";
import { STATES } from "./condition";
import { handOffOf } from "./hand-off";
import { LESSON, learnFrom } from "./learning";
import { limitPatterns } from "./limit-rules";
import { callMcpTool, runtimeTool } from "./mcp";
import { SALES_NOTE, SALES_PAGE, SALES_TABLE } from "./sales";
import { askMivo, skillSteps, taskFolder } from "./tasks";
import { CallRefused, type Turn, TurnOver, textContent } from "./turn";

// What a scripted app can do. Each scene is chosen by a line of the message; "help" lists them from here.

interface Scene {
  /** How a person writes it. */
  readonly usage: string;
  readonly shows: string;
  readonly pattern: RegExp;
  play(turn: Turn, match: RegExpMatchArray): Promise<void>;
}

const MARKDOWN = `## A small report

This text has **bold**, *italic*, \`code\` and a [link](https://example.com).

1. First
2. Second
   - with a detail

| Month | Sales |
|---|---:|
| May | 120 |
| June | 145 |

\`\`\`ts
const total = sales.reduce((sum, month) => sum + month, 0);
\`\`\`

> And a quote to end with.
`;

const PLAN = ["Read what is there", "Make the change", "Check that it works"];

const WORDS = "the coworker looks at every page and writes down what it finds so that nothing is lost".split(
  " ",
);

const GREETINGS: Readonly<Record<string, string>> = {
  Norwegian: "Hei! Hva vil du snakke om?",
  Brazilian: "Olá! Sobre o que você quer conversar?",
};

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

/** Writes a file and shows the difference; false where there is nothing to edit. */
async function change(
  turn: Turn,
  action: "write" | "edit",
  name: string,
  next: (old: string) => string,
): Promise<boolean> {
  const path = resolve(turn.cwd, name);
  const oldText = await readFile(path, "utf8").catch(() => null);
  if (action === "edit" && oldText === null) return false;
  const newText = next(oldText ?? "");
  await turn.use(
    action,
    path,
    async () => {
      await writeFile(path, newText);
      return { content: [{ type: "diff", path, oldText, newText }] };
    },
    {
      path,
      details: action === "write" ? { content: newText } : { old_string: oldText, new_string: newText },
    },
  );
  return true;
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

/** Asks a question with options and says what was chosen. */
async function question(turn: Turn, message: string, choices: readonly string[]): Promise<void> {
  if (!turn.canAskQuestions)
    return turn.say(`${message}\n\n${choices.map((choice) => `- ${choice}`).join("\n")}`);
  const reply = await turn.client.request("elicitation/create", {
    sessionId: turn.sessionId,
    mode: "form",
    message,
    requestedSchema: {
      type: "object",
      properties: {
        answer: {
          type: "string",
          title: message,
          oneOf: choices.map((choice) => ({ const: choice, title: choice })),
        },
      },
      required: ["answer"],
    },
  });
  if (turn.signal.aborted) throw new TurnOver("cancelled");
  const content = reply.action === "accept" && "content" in reply ? reply.content : null;
  const answer = (content as { answer?: unknown } | null)?.answer;
  await turn.say(typeof answer === "string" ? `You chose **${answer}**.` : "Then I will decide myself.");
}

/** Stages one proposal; gives its id, by which others can refer to it. */
async function propose(turn: Turn, kind: string, proposal: Record<string, unknown>): Promise<string> {
  const { output } = await runtimeTool(turn, `propose_${kind}`, proposal);
  return String((output as { readonly proposal_id?: unknown }).proposal_id);
}

/** One change of a limit, as a person says it. */
function limitChange(words: string): Record<string, string> {
  const [, verb = "", rest = ""] = /^(add|ask first|edit|remove|switch) (.+)$/i.exec(words) ?? [];
  const [id = "", text = ""] = rest.split(" to ", 2);
  switch (verb.toLowerCase()) {
    case "add":
      return { kind: "add", text: rest, mode: "enforced" };
    case "ask first":
      return { kind: "add", text: rest, mode: "ask_first" };
    case "edit":
      return { kind: "edit", id, text };
    case "remove":
      return { kind: "remove", id: rest };
    case "switch":
      return { kind: "mode-change", id, mode: text === "ask first" ? "ask_first" : "enforced" };
    default:
      throw new Error(`I do not know this change: ${words}`);
  }
}

export function usageLimitError(until: string | null): RequestError {
  const message = `You've hit your usage limit.${until ? ` It resets at ${until}.` : ""}`;
  return new RequestError(-32603, message, {
    reason: "usage_limit",
    resets_at: until === null ? null : Date.parse(until),
  });
}

export const signedOutError = () =>
  new RequestError(-32000, "Failed to authenticate. Please run /login", { reason: "login_required" });

export const offlineError = () => new RequestError(-32603, "API Error: Unable to connect to API (ENOTFOUND)");

/** Says of a file that came with a message what an app can know of it. */
async function describeFile(block: ContentBlock): Promise<string> {
  if (block.type === "image")
    return `- a picture, ${block.mimeType}, ${Buffer.byteLength(block.data, "base64")} bytes`;
  if (block.type !== "resource_link") return `- something else: ${block.type}`;
  const { size } = await stat(fileURLToPath(block.uri));
  return `- the file \`${block.name}\`, ${size} bytes`;
}

const SCENES: readonly Scene[] = [
  {
    usage: "help",
    shows: "this list",
    pattern: /^(?:help|what can you do)\W*$/i,
    play: (turn) =>
      turn.say(
        `I am a scripted ${turn.app.title}: I follow these lines, one or several in a message.\n\n${SCENES.map(
          ({ usage, shows }) => `- \`${usage}\`: ${shows}`,
        ).join("\n")}\n`,
      ),
  },
  {
    usage: "markdown [<n> times[, <n> per second]]",
    shows: "a formatted answer, also a very long one; its words come at that pace",
    pattern: /^markdown(?: (\d+) times(?:, (\d+) per second)?)?$/i,
    play: (turn, [, times = "1", perSecond]) => {
      const answer = `${MARKDOWN}\n`.repeat(Number(times));
      // Each word comes with the blanks behind it.
      const words = answer.match(/\S+\s+/g) ?? [];
      return perSecond ? turn.sayWords(words, Number(perSecond)) : turn.say(answer);
    },
  },
  {
    usage: "say <text>",
    shows: "an answer with that text",
    pattern: /^say (.+)$/i,
    play: (turn, [, text = ""]) => turn.say(text),
  },
  {
    usage: "repeat after me <text>",
    shows: "the same, for somebody who talks: other words may come before it",
    pattern: /\brepeat after me (.+)$/i,
    play: (turn, [, text = ""]) => turn.say(text),
  },
  {
    usage: "call this <title>",
    shows: "an app that names the conversation",
    pattern: /^call this (.+)$/i,
    play: (turn, [, title = ""]) => turn.report({ sessionUpdate: "session_info_update", title }),
  },
  {
    usage: "think",
    shows: "thoughts before the answer",
    pattern: /^think(?: about (.+))?$/i,
    play: async (turn, [, subject = "this"]) => {
      await turn.think(`Let me look at ${subject} from two sides first. The short way is enough.`);
      await turn.say("I have thought about it.");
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
      await callMcpTool(turn.mcpServers, "mivo_runtime", "request_file", { name }, turn.signal);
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
    pattern: /^(?:@\w+ )?show sales$/i,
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
  {
    usage: "plan",
    shows: "a to-do list that is worked off",
    pattern: /^(?:plan|to-?do)$/i,
    play: async (turn) => {
      for (let done = 0; done <= PLAN.length; done++) {
        const entries = PLAN.map(
          (content, index): PlanEntry => ({
            content,
            priority: "medium",
            status: index < done ? "completed" : index === done ? "in_progress" : "pending",
          }),
        );
        await turn.report({ sessionUpdate: "plan", entries });
        await turn.pause(300);
      }
      await turn.say("Everything on the list is done.");
    },
  },
  {
    usage: "helper <task>",
    shows: "a helper that does a part of the work",
    pattern: /^helper (.+)$/i,
    play: async (turn, [, task = ""]) => {
      await turn.use(
        "helper",
        task,
        async () => {
          await turn.pause(500);
          return { content: [textContent(`Done: ${task}`)] };
        },
        { details: { prompt: task } },
      );
      await turn.say("My helper is done.");
    },
  },
  {
    usage: "delegate <message>",
    shows: "a helper with a session of its own, which gets that message and reports back",
    pattern: /^delegate (.+)$/i,
    play: async (turn, [, prompt = ""]) => {
      await runtimeTool(turn, "spawn", { prompt });
      await turn.say("A helper is working on it.");
    },
  },
  {
    usage: "tell <teammate>: <message>",
    shows: "a message to a teammate in the same project, who follows it",
    pattern: /^tell ([^:]+): (.+)$/i,
    play: async (turn, [, to = "", body = ""]) => {
      await runtimeTool(turn, "post", { to, kind: "request", subject: body.slice(0, 80), body });
      await turn.say(`I wrote to ${to}.`);
    },
  },
  {
    usage: "ask in <teammate>: <message>",
    shows: "a message to a teammate who has no part in the thread yet, and joins it",
    pattern: /^ask in ([^:]+): (.+)$/i,
    play: async (turn, [, name = "", body = ""]) => {
      const group = /Your group is (grp_[\da-f-]+)/.exec(turn.told())?.[1];
      const subject = `${name}, please help`;
      await runtimeTool(turn, "post", { to: `group:${group}`, kind: "request", subject, body });
      await turn.say(`I asked ${name} in.`);
    },
  },
  {
    usage: "propose project <name> [in <folder>]",
    shows: "a project on the card of suggestions, where you choose its folder",
    pattern: /^propose project (.+?)(?: in (\/.+))?$/i,
    play: async (turn, [, name = "", suggested_folder]) => {
      await propose(turn, "project", { name, ...(suggested_folder && { suggested_folder }) });
      await turn.say(`I suggest a project ${name}.`);
    },
  },
  {
    usage: "propose teammate <name>: <instructions>[; never <limit>]",
    shows: "a new teammate on that card",
    pattern: /^propose teammate ([^:]+): (.+?)(?:; never (.+))?$/i,
    play: async (turn, [, name = "", instructions = "", limit]) => {
      const limits = limit ? [{ text: limit, mode: "enforced" }] : undefined;
      await propose(turn, "teammate", { name, instructions, ...(limits && { limits }) });
      await turn.say(`I suggest ${name} as a new teammate.`);
    },
  },
  {
    usage: "propose change <teammate>: <instructions>",
    shows: "other instructions for a teammate, on that card",
    pattern: /^propose change ([^:]+): (.+)$/i,
    play: async (turn, [, coworker_id = "", instructions = ""]) => {
      await propose(turn, "teammate_change", { coworker_id, instructions });
      await turn.say(`I suggest a change to ${coworker_id}.`);
    },
  },
  {
    usage: "propose task <name> for <teammate>[ in <project>]: <message>",
    shows: "a task on that card; the teammate gets the message once you have approved",
    pattern: /^propose task (.+?) for ([^:]+?)(?: in ([^:]+))?: (.+)$/i,
    play: async (turn, [, name = "", teammate = "", project, instructions = ""]) => {
      const target = project ? { id: project } : { coworker_folder: true };
      await propose(turn, "task", { name, instructions, teammate: { id: teammate }, target });
      await turn.say(`I suggest a task for ${teammate}.`);
    },
  },
  {
    usage: "propose limits [for the project] <change>; <change>",
    shows:
      "other limits for you to save, in a chat about a change: `add <text>`, `ask first <text>`, `edit <limit> to <text>`, `remove <limit>`, `switch <limit> to ask first`",
    pattern: /^propose limits (for the project )?(.+)$/i,
    play: async (turn, [, project, changes = ""]) => {
      await runtimeTool(turn, "propose_limit_changes", {
        scope: project ? "project" : "coworker",
        changes: changes.split(";").map((change) => limitChange(change.trim())),
      });
      await turn.say("These are the limits as you want them. They change once you save them.");
    },
  },
  {
    usage: "propose a garden team",
    shows: "a project, two teammates and a task for one of them there, which need each other",
    pattern: /^propose a garden team$/i,
    play: async (turn) => {
      const project = await propose(turn, "project", { name: "Garden" });
      const teammate = await propose(turn, "teammate", {
        name: "Flora",
        instructions: "Plan the beds and say what grows well together.",
      });
      await propose(turn, "teammate", {
        name: "Basil",
        instructions: "Keep the list of seeds and tools.",
        limits: [{ text: "Never order anything", mode: "enforced" }],
      });
      await propose(turn, "task", {
        name: "Plan the first bed",
        instructions: "say The first bed gets beans, squash and corn.",
        teammate: { proposal_id: teammate },
        target: { proposal_id: project },
      });
      await turn.say("This is how I would set up your garden.");
    },
  },
  {
    usage: "learn <task>[ at <cron>]: <line>; <line>",
    shows: "a trained task with these lines as its steps, which also runs by itself at that time",
    pattern: /^learn ([^:]+?)(?: at ([^:]+))?: (.+)$/i,
    play: async (turn, [, name = "", cron, steps = ""]) => {
      const lines = steps.split(";").map((line, index) => `${index + 1}. ${line.trim()}`);
      const { output } = await runtimeTool(turn, "save_trained_task", {
        ...{ skill: taskFolder(name), name, scope: "global" },
        description: `${name}: ${steps.split(";").join(", then")}.`,
        instructions: lines.join("\n"),
        ...(cron !== undefined && { schedule: { cron, label: `At ${cron}` } }),
      });
      const { scheduled } = output as { readonly scheduled: boolean };
      await turn.say(`I have learned **${name}**${scheduled ? ", and do it by myself from now on" : ""}.`);
    },
  },
  {
    usage: "schedule <task> at <cron>",
    shows: "a trained task that gets another time",
    pattern: /^schedule (.+?) at (.+)$/i,
    play: async (turn, [, name = "", cron = ""]) => {
      const schedule = { cron, label: `At ${cron}` };
      const { status, reason } = await askMivo(turn, "schedule", {
        ...{ skill: taskFolder(name), action: "set", schedule },
      });
      await turn.say(status === "applied" ? `I do **${name}** at ${cron}.` : `That did not work: ${reason}`);
    },
  },
  {
    usage: "pause|resume|unschedule <task>",
    shows: "a schedule that is paused, goes on or is gone",
    pattern: /^(pause|resume|unschedule) (.+)$/i,
    play: async (turn, [, word = "", name = ""]) => {
      const action = word.toLowerCase() === "unschedule" ? "remove" : word.toLowerCase();
      const { status, reason } = await askMivo(turn, "schedule", { skill: taskFolder(name), action });
      await turn.say(status === "applied" ? `Done: ${action} ${name}.` : `That did not work: ${reason}`);
    },
  },
  {
    usage: "give me <to-do>[: <details>]",
    shows: "something on your own list, in Needs you",
    pattern: /^give me ([^:]+)(?:: (.+))?$/i,
    play: async (turn, [, title = "", details]) => {
      const { status } = await askMivo(turn, "user-task", { title, ...(details && { details }) });
      await turn.say(status === "applied" ? "It is on your list." : "I could not put it on your list.");
    },
  },
  {
    usage: "note in <section>: <text>",
    shows: "a note for the project's memory",
    pattern: /^note in ([^:]+): (.+)$/i,
    play: async (turn, [, section = "", text = ""]) => {
      const { status } = await askMivo(turn, "memory-suggestion", { section, text });
      const said = { applied: "I noted it down.", stored: "I suggested it; you decide." };
      await turn.say(status === "rejected" ? "I could not note it down." : said[status]);
    },
  },
  {
    usage: "ask permission [<command>]",
    shows: "a request that you allow or deny, whatever the mode",
    pattern: /^ask permission(?: (.+))?$/i,
    play: async (turn, [, command = "echo allowed"]) => {
      await turn.use("execute", command, async () => ({ content: [textContent("allowed")] }), { asks: true });
      await turn.say("Thank you, that is done.");
    },
  },
  {
    usage: "ask <n> permissions",
    shows: "several requests at once, to be answered one after the other",
    pattern: /^ask (\d+) permissions$/i,
    play: async (turn, [, count = "2"]) => {
      const answers = await Promise.allSettled(
        Array.from({ length: Number(count) }, (_, index) =>
          turn.use("execute", `echo ${index + 1}`, async () => ({ content: [textContent(`${index + 1}`)] }), {
            asks: true,
          }),
        ),
      );
      if (turn.signal.aborted) throw new TurnOver("cancelled");
      const allowed = answers.filter(({ status }) => status === "fulfilled").length;
      await turn.say(`You allowed ${allowed} of ${count}.`);
    },
  },
  {
    usage: "question <text>? <a>, <b>",
    shows: "a question with options",
    pattern: /^question(?: ([^?]+\?)\s*(.+))?$/i,
    play: (turn, [, message = "Which colour do you like?", choices = "Red, Green, Blue"]) =>
      question(
        turn,
        message,
        choices.split(",").map((choice) => choice.trim()),
      ),
  },
  {
    usage: "<n> words[, <n> per second]",
    shows: "a long answer",
    pattern: /^(\d+) words(?:, (\d+) per second)?$/i,
    play: (turn, [, count = "0", perSecond = "50"]) => {
      const words = function* () {
        for (let index = 0; index < Number(count); index++) yield `${WORDS[index % WORDS.length]} `;
      };
      return turn.sayWords(words(), Number(perSecond));
    },
  },
  {
    usage: "wait [<n> seconds]",
    shows: "work that takes its time, to be stopped or steered",
    pattern: /^wait(?: (\d+) seconds?)?$/i,
    play: async (turn, [, seconds = "60"]) => {
      await turn.say("I am working on it. ");
      await turn.pause(Number(seconds) * 1000);
      await turn.say("Now I am done.");
    },
  },
  {
    usage: "The person wants to change something about you …",
    shows: "the opening of a chat in which you change a coworker",
    pattern: /^The person wants to change something about you or your work\.$/,
    play: (turn) => turn.say("What would you like me to do differently?"),
  },
  {
    usage: "In your opening reply, …",
    shows: "the opening of a chat in which you teach a coworker, or get to know it",
    pattern: /^In your opening reply, .*?(teach you)?\.$/,
    play: (turn, [, teach]) =>
      turn.say(teach ? "Which task would you like to teach me?" : "Hello! What can I do for you?"),
  },
  {
    usage: "The person just started a Brainstorm voice chat …",
    shows: "the greeting at the start of a call, in its language",
    pattern: /^The person just started a Brainstorm voice chat\b.*\bSpeak (\w+)/,
    play: (turn, [, language = ""]) =>
      turn.say(GREETINGS[language] ?? "Hello! What would you like to talk about?"),
  },
  {
    usage: 'The rule is "<text>"',
    shows: "what a hard limit with this text keeps coworkers from, as patterns",
    pattern: /^The rule is (".*")$/i,
    play: (turn, [, rule = '""']) => turn.say(limitPatterns(JSON.parse(rule))),
  },
  {
    usage: "The chat is [{…}]",
    shows: "the hand-off of that chat to another AI app",
    pattern: /^The chat is (\[.*\])$/i,
    play: (turn, [, chat = "[]"]) => turn.say(handOffOf(chat)),
  },
  {
    usage: "remember to …, always …, never …, next time in <task>: …",
    shows: "something that the coworker has learned a while after the work is over",
    pattern: LESSON,
    play: (turn) => turn.say("I will keep that in mind."),
  },
  {
    usage: "Review the work in the Runtime session <id> and update your files.",
    shows: "how the coworker learns from that work",
    pattern: /^Review the work in the Runtime session \S+ and update your files\.$/,
    async play(turn) {
      const changes = learnFrom(turn.told());
      for (const { file, next } of changes) await change(turn, "write", file, next);
      await turn.say(changes.length > 0 ? "I have learned something." : "There was nothing new to learn.");
    },
  },
  {
    usage: "refuse",
    shows: "an app that refuses to answer",
    pattern: /^refuse$/i,
    play: async (turn) => {
      await turn.say("I can't help with that.");
      throw new TurnOver("refusal");
    },
  },
  {
    usage: "sum up",
    shows: "an app that sums up what was said, to have room for more",
    pattern: /^sum up$/i,
    play: async (turn) => {
      const compaction = { sessionUpdate: "compaction_update", compactionId: "sum" } as const;
      await turn.report({ ...compaction, status: "in_progress" });
      await turn.pause(2000);
      await turn.report({ ...compaction, status: "completed" });
      await turn.say("I remember the gist of it.");
    },
  },
  {
    usage: "limit [<n> minutes]",
    shows: "a usage limit, and when it ends",
    pattern: /^limit(?: (\d+) minutes?)?$/i,
    play: async (_turn, [, minutes]) => {
      throw usageLimitError(minutes ? new Date(Date.now() + Number(minutes) * 60_000).toISOString() : null);
    },
  },
  {
    usage: "signed out",
    shows: "an app that needs a new sign-in",
    pattern: /^signed out$/i,
    play: async () => {
      throw signedOutError();
    },
  },
  {
    usage: "be <state>",
    shows: `an app that stays ${Object.keys(STATES).slice(1).join(", ")} until it is told to \`be well\`, here or behind its command`,
    pattern: new RegExp(`^be (${Object.keys(STATES).join("|")})$`, "i"),
    play: async (turn, [, state = ""]) => {
      await turn.become(state.toLowerCase());
      await turn.say("Here I am.");
    },
  },
  {
    usage: "error <text>",
    shows: "an app that fails with this message",
    pattern: /^error (.+)$/i,
    play: async (_turn, [, message = ""]) => {
      throw new RequestError(-32603, message);
    },
  },
  {
    usage: "crash",
    shows: "an app that ends in the middle of its answer",
    pattern: /^crash$/i,
    play: async (turn) => {
      await turn.say("I was just about to");
      turn.crash("Fatal: the scripted app was asked to crash");
    },
  },
  {
    usage: "hang",
    shows: "an app that never answers again, not even when it is stopped",
    pattern: /^hang$/i,
    play: () => new Promise<never>(() => {}),
  },
];

/** Plays every line that names a scene; null where none does. */
async function playLines(turn: Turn, lines: readonly string[]): Promise<StopReason | null> {
  let played: StopReason | null = null;
  for (const line of lines) {
    for (const scene of SCENES) {
      const match = line.trim().match(scene.pattern);
      if (!match) continue;
      played = "end_turn";
      try {
        await scene.play(turn, match);
      } catch (error) {
        if (turn.signal.aborted) return "cancelled";
        if (error instanceof TurnOver) return error.stopReason;
        if (error instanceof CallRefused) await turn.say("All right, I left it. What shall I do instead?");
        else if (error instanceof RequestError) throw error;
        else await turn.say(`That did not work: ${error instanceof Error ? error.message : error}`);
      }
      break;
    }
  }
  return played;
}

/** Plays a message, or the task that it names; any other gets a short answer. */
export async function playMessage(turn: Turn, message: string): Promise<StopReason> {
  const played = await playLines(turn, message.split("\n"));
  if (played) return played;
  const steps = await skillSteps(turn.told(), message);
  const done = steps && (await playLines(turn, steps));
  if (done) return done;
  if (message.startsWith("[mivo message ")) await turn.say("Thank you, I have read it.");
  else
    await turn.say(
      `I am a scripted ${turn.app.title} and only follow a script. Write **help** to see what I can show.`,
    );
  return "end_turn";
}

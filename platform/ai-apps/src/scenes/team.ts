import type { PlanEntry } from "@agentclientprotocol/sdk";
import { runtimeTool } from "../mcp";
import { askMivo, taskFolder } from "../tasks";
import { type Turn, textContent } from "../turn";
import type { Scene } from "./scene";

const PLAN = ["Read what is there", "Make the change", "Check that it works"];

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

const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

/** The time as the coworker puts it; one that it has no words for stays as it is. */
function scheduleOf(cron: string): { readonly cron: string; readonly label: string } {
  const [, minute = "", hour = "", date = "", day = ""] =
    /^(\d+) (\d+) (\d+|\*) \* (\d|\*)$/.exec(cron) ?? [];
  const weekday = DAYS[Number(day) % 7];
  const days =
    date === "*" ? (day === "*" ? "Every day" : `Every ${weekday}`) : `On day ${date} of the month`;
  const hasWords = hour !== "" && (date === "*" || day === "*");
  return { cron, label: hasWords ? `${days} at ${hour}:${minute.padStart(2, "0")}` : `At ${cron}` };
}

/** Plans, helpers, teammates, and all that a coworker asks Mivo for. */
export const TEAM: readonly Scene[] = [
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
    usage: "helper run <command>",
    shows: "a helper that runs a command, once you allow it",
    pattern: /^helper run (.+)$/i,
    play: async (turn, [, command = ""]) => {
      const run = async () => ({ content: [textContent("done")] });
      const work = (_: unknown, helper: string) => turn.use("execute", command, run, { asks: true, helper });
      await turn.use("helper", `Run ${command}`, work, { details: { prompt: `Run ${command}` } });
      await turn.say("My helper is done.");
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
        skill: taskFolder(name),
        name,
        scope: "global",
        description: `${name}: ${steps.split(";").join(", then")}.`,
        instructions: lines.join("\n"),
        ...(cron !== undefined && { schedule: scheduleOf(cron) }),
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
      const schedule = scheduleOf(cron);
      const { status, reason } = await askMivo(turn, "schedule", {
        skill: taskFolder(name),
        action: "set",
        schedule,
      });
      await turn.say(
        status === "applied" ? `I do **${name}** now: ${schedule.label}.` : `That did not work: ${reason}`,
      );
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
];

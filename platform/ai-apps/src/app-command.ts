/*
 * Plays one command of an app from its entry in SCRIPTED_APPS and the condition kept in the state
 * folder. The order matters: "be" commands come first, then the delays of a hanging or slow app,
 * then the version, the agent protocol and the plain words. Changes go back through
 * changeCondition, so they count for the next start, while this run keeps the condition it read at
 * the beginning.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { SCRIPTED_APPS } from "./apps";
import { changeCondition, hang, readCondition, SLOW_MS, STATES } from "./condition";
import { SIGN_INS, type Terminal } from "./sign-in";

/** Runs one command of an app and answers with its exit code. */
export async function runAppCommand(
  app: EngineId,
  args: readonly string[],
  terminal: Omit<Terminal, "json">,
  folder: string,
): Promise<number> {
  const { command, title, version } = SCRIPTED_APPS[app];
  const condition = readCondition(folder, app);
  const json = args.includes("--json");
  // Flags are dropped, so "auth login --standalone" is matched as "auth login".
  const words = args.filter((word) => !word.startsWith("--")).join(" ");

  // "be hanging" looks up "hanging". An unknown state gives undefined and goes on like any other
  // words, down to the usage text.
  const state = words.startsWith("be ") ? STATES[words.slice(3)] : undefined;
  if (state) {
    changeCondition(folder, app, state.condition());
    terminal.write(`${title} now ${state.shows}.\n`);
    return 0;
  }
  if (condition.health === "hanging") await hang();
  if (condition.health === "slow") await sleep(SLOW_MS);
  // A version in the condition wins over the app's own. A broken app still prints it and shows its
  // trouble only by exit code 1.
  if (args.includes("--version")) {
    terminal.write(`${condition.version ?? version}\n`);
    return condition.health === "broken" ? 1 : 0;
  }
  if (args.includes("--acp") || args[0] === "acp") {
    // Most commands only say a word, and are asked for it all the time.
    const { serveAgent } = await import("./agent");
    await serveAgent({ app, stateFolder: folder, args });
    return 0;
  }
  switch (words) {
    case "login":
    case "auth login": {
      const signIn = SIGN_INS[app];
      if (!signIn) break;
      const isOffline = condition.health === "offline";
      // An offline app times out whatever outcome is set for its sign-in. Only code 0 is stored,
      // so a failed attempt leaves signed_in as it was.
      const code = await signIn({ ...terminal, json }, isOffline ? "timeout" : condition.sign_in);
      if (code === 0) changeCondition(folder, app, { signed_in: true });
      return code;
    }
    // What installs the app ends with this.
    case "renew":
      // Only a blind app that has a list of models is changed; for others this does nothing and
      // still succeeds.
      if (condition.blind && condition.models)
        changeCondition(folder, app, {
          blind: false,
          version: undefined,
          models: [{ value: "default", name: "Default", description: "Sonnet" }],
        });
      return 0;
    case "logout":
    case "auth logout":
      changeCondition(folder, app, { signed_in: false });
      terminal.write("Signed out.\n");
      return 0;
    case "status":
    case "login status":
    case "auth status":
    case "auth list": {
      const { signed_in, account } = condition;
      const status = signed_in ? "signed_in" : "signed_out";
      if (json) terminal.write(`${JSON.stringify({ auth: "cursor_sdk", type: "status", status })}\n`);
      else terminal.write(signed_in ? `Logged in as ${account}\n` : "Not logged in\n");
      // With --json the answer is in the status field and the code is 0 even when signed out;
      // without it, signed out gives 1.
      return signed_in || json ? 0 : 1;
    }
  }
  terminal.writeError(
    `This is a scripted ${title}.\nUsage: ${command} acp | ${SIGN_INS[app] ? "login | " : ""}logout | status | --version\n       ${command} be ${Object.keys(STATES).join(" | ")}\n`,
  );
  return 2;
}

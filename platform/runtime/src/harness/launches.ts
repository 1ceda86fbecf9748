import type { EngineId } from "@mivo/shared/records/product-fields";
import { AgentError, type AgentStart } from "./agent";
import type { SessionCommand } from "./app-process";
import { AI_APPS, absenceOf } from "./apps";
import { coworkerEnvironment, type Environment, findCommand } from "./environment";
import { within } from "./fence";
import { providerVariables } from "./opencode-providers";
import type { LaunchCommand } from "./protocol";
import { findSpeaker, type Speaker } from "./speakers";

export const NOT_INSTALLED = "harness_not_installed";

/** The commands by which the AI apps start, as they lie on this computer now. */
export function createLaunches(directory: string, environment: Environment) {
  /** What Mivo installed to speak for an app does not bring the app along. */
  function spokenFor(id: EngineId, { isAdapter }: Speaker): Record<string, string> {
    const { command, spokenFor: variable } = AI_APPS[id];
    const path = isAdapter ? findCommand(command, environment) : null;
    return variable === undefined || path === null ? {} : { [variable]: path };
  }

  /** Null for an app that is not installed. */
  function of(id: EngineId): LaunchCommand | null {
    const speaker = findSpeaker(AI_APPS[id], environment);
    // What speaks for an app starts without it, too, and then fails in words of its own.
    if (!speaker || findCommand(AI_APPS[id].command, environment) === null) return null;
    const own = id === "opencode" ? providerVariables(directory, environment) : {};
    const settings = { ...AI_APPS[id].environment, ...own };
    return {
      path: speaker.path,
      args: speaker.args,
      env: { ...coworkerEnvironment(environment), ...spokenFor(id, speaker), ...settings },
    };
  }

  return {
    of,
    /** The command as it runs for one start. */
    command(id: EngineId, { fence, variables, secrets }: AgentStart): SessionCommand {
      const launch = of(id);
      if (!launch) {
        const message = absenceOf(AI_APPS[id]);
        throw new AgentError({ type: "failed", message, code: NOT_INSTALLED });
      }
      return {
        ...within(fence, launch),
        env: { ...launch.env, ...variables, ...secrets },
        common: { ...coworkerEnvironment(environment), ...variables },
      };
    },
  };
}

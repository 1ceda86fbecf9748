import { type Agent, AgentError, type AgentListener, type AgentStart } from "./agent";
import { type AppProcess, hasAnswered, launchFor, type SessionCommand, startApp } from "./app-process";
import type { AiApp } from "./apps";
import { converse } from "./converse";
import { readFailure } from "./failure";
import type { FirstStarts } from "./first-starts";
import type { SpareProcess } from "./spare-process";

const START_TIMEOUT_MS = 60_000;

interface OpeningPorts {
  readonly firstStarts: FirstStarts;
  readonly spare: SpareProcess;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Starts an AI app for one session, or takes the process that got ready for just that; rejects with an `AgentError`.
 */
export async function openAgent(
  app: AiApp,
  command: SessionCommand,
  start: AgentStart,
  listener: AgentListener,
  { firstStarts, spare, signal }: OpeningPorts,
): Promise<Agent> {
  const launch = launchFor(app, command, start);
  const timeout = AbortSignal.timeout(START_TIMEOUT_MS);
  const stop = signal ? AbortSignal.any([signal, timeout]) : timeout;

  async function begin(starting: Promise<AppProcess>): Promise<Agent> {
    const stopped = new Promise<never>((_, reject) => {
      const give = () =>
        reject(new Error(timeout.aborted ? "The AI app did not answer" : "The start was stopped"));
      if (stop.aborted) give();
      else stop.addEventListener("abort", give, { once: true });
    });
    try {
      const conversing = starting.then((process) => converse(app, process, start, listener));
      return await Promise.race([conversing, stopped]);
    } catch (error) {
      await starting.then(
        ({ child }) => child.kill(),
        () => {},
      );
      throw error instanceof AgentError ? error : new AgentError(readFailure(error));
    }
  }

  const early = await spare.take(launch);
  if (early) {
    try {
      return await begin(Promise.resolve(early));
    } catch (error) {
      // What happened to it before it was needed tells nobody anything: it happens again, or it does not.
      if (stop.aborted) throw error;
    }
  }
  return begin(firstStarts.start(app, () => startApp(app, launch), hasAnswered, stop));
}

import { z } from "zod";
import { type AiApp, absenceOf } from "./apps";
import { type ProgramEnd, runToEnd } from "./child";
import { appEnvironment, type Environment, findCommand, folderForLooks } from "./environment";
import { within } from "./fence";
import { findSpeaker } from "./speakers";

const PROBE_TIMEOUT_MS = 15_000;

/** What this computer has of an AI app. */
export const ProbeSchema = z.object({
  path: z.string().nullable(),
  /** Null when the app could not tell, as one that fails at everything. */
  version: z.string().nullable(),
  signedIn: z.boolean().nullable(),
  canSpeak: z.boolean(),
  isHealthy: z.boolean(),
  /** It gave no answer, or not in time. */
  isSilent: z.boolean(),
  /** What keeps the app from working, for whoever has to find out why. */
  diagnostic: z.string().nullable(),
});
export type Probe = Readonly<z.infer<typeof ProbeSchema>>;

const ABSENT: Probe = {
  path: null,
  version: null,
  signedIn: null,
  canSpeak: false,
  isHealthy: false,
  isSilent: false,
  diagnostic: null,
};

/** Whatever bears the app's name answers here, in the fence that is given. */
export async function probeApp(
  app: AiApp,
  environment: Environment,
  fence: readonly string[] = [],
  signal?: AbortSignal,
): Promise<Probe> {
  const path = findCommand(app.command, environment);
  if (path === null) return ABSENT;
  const options = {
    env: appEnvironment(environment),
    cwd: folderForLooks(environment),
    timeoutMs: PROBE_TIMEOUT_MS,
    ...(signal && { signal }),
  };
  const run = (path: string, args: readonly string[]) => {
    const command = within(fence, { path, args });
    return runToEnd(command.path, command.args, options);
  };
  const speaker = findSpeaker(app, environment);
  const canSpeak = speaker !== null;

  async function askSignedIn(path: string): Promise<boolean | string | null> {
    if (app.signedIn === "works without") return true;
    if (app.signedIn !== "lets in") {
      const status = await run(path, app.signedIn);
      return status && status.code === 0;
    }
    if (!speaker) return null;
    // The protocol takes long to load, and most apps are asked without it.
    const { letsIn } = await import("./protocol");
    return letsIn(
      within(fence, { path: speaker.path, args: speaker.args, env: options.env }),
      options.cwd,
      PROBE_TIMEOUT_MS,
      signal,
    );
  }

  const [version, signedIn] = await Promise.all([run(path, ["--version"]), askSignedIn(path)]);
  const answers = version?.code === 0;
  const refusal = typeof signedIn === "string" ? signedIn : null;
  const isHealthy = answers && refusal === null;
  return {
    path,
    version: (answers && /\d+\.\d+(?:[\w.+-]*\w)?/.exec(version.output)?.[0]) || null,
    signedIn: answers && typeof signedIn === "boolean" ? signedIn : null,
    canSpeak,
    isHealthy,
    isSilent: version === null,
    diagnostic: canSpeak ? (faultOf(app.command, version) ?? refusal) : absenceOf(app),
  };
}

const MAX_QUOTED = 1000;

function faultOf(command: string, end: ProgramEnd | null): string | null {
  if (end === null) return `${command} could not be started, or did not answer in time`;
  if (end.code === 0) return null;
  const words = (end.errorOutput || end.output).trim().slice(-MAX_QUOTED);
  return `${command} ended with code ${end.code}${words && `: ${words}`}`;
}

/*
 * Carries out one action for an engine and reports the result to `observe`. An install puts the
 * app in place unless only its adapter is lacking, then adds the adapter where one is still
 * needed. Login and status go to runEngineCommand, with the launch that the Runtime found for some
 * engines. The Runtime's listing is asked again between the steps, since each of them can change
 * what is installed. Errors thrown on the way become a plain "failed".
 */
import { lacksAdapter } from "@mivo/shared/engines/adapter";
import type { EngineLaunch, EngineResult } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { redactText } from "@mivo/shared/redaction/report-redact";
import { type Harness, ListHarnessesOutputSchema } from "@mivo/shared/runtime/protocol/harness";
import { reportMainError } from "../process/errors";
import type { HarnessLister } from "../runtime/harnesses";
import { type AdapterParts, installAdapter } from "./adapter";
import { cursorAgentInstalled, type EngineAction, engineCommandFor } from "./commands";
import { type InstallListener, type InstallParts, runEngineInstall } from "./install";
import { type CommandContext, type LoginListener, runEngineCommand } from "./login";

export interface EngineRun {
  readonly action: EngineAction;
  readonly engine: EngineId;
  readonly listener: InstallListener & { readonly onOutput: LoginListener };
  /** Gives a sign-in up. */
  readonly signal?: AbortSignal | undefined;
}

export interface EngineRunnerParts extends CommandContext {
  readonly harnesses: HarnessLister;
  readonly install: Omit<InstallParts, "run" | "reachable" | "log">;
  /** What stands between Mivo and some of the apps. */
  readonly adapters: AdapterParts;
  /** Hears how each action ended. */
  readonly observe: (action: EngineAction, engine: EngineId, result: EngineResult) => void;
}

const MAX_DIAGNOSTIC = 4096;

/** Installs an AI app, signs in to it or asks whether someone is signed in. Never fails. */
export function createEngineRunner(parts: EngineRunnerParts): (run: EngineRun) => Promise<EngineResult> {
  const { platform, environment, runners, log, observe } = parts;

  // Gives undefined for an engine that is not listed, and throws when the listing fails or has
  // another shape; each caller decides what that means.
  async function find(engine: EngineId, refresh: boolean): Promise<Harness | undefined> {
    const { harnesses } = ListHarnessesOutputSchema.parse(await parts.harnesses(refresh));
    return harnesses.find(({ id }) => id === engine);
  }

  /** The app itself, without what stands between it and Mivo. */
  async function installApp({ engine, listener }: EngineRun): Promise<EngineResult> {
    // Filled by `reachable` on each successful lookup and read after the install, so it holds the
    // latest diagnostic of the Runtime.
    let found = "";
    const reachable = async () => {
      try {
        const harness = await find(engine, true);
        found = harness?.install_diagnostic ?? "";
        // A command path is enough. Without one, the app must count as installed and the entry
        // must not be stale.
        return harness?.command_path !== undefined || (harness?.installed === true && !harness.stale);
      } catch (error) {
        reportMainError(error, { site: "main.engine.install-lookup" });
        return false;
      }
    };
    // A function, so that the full install starts only when it is needed: at once, or after an
    // update that left the app unreachable.
    const fully = () =>
      runEngineInstall(
        { ...parts.install, log, run: runners.engine, reachable },
        { engine, platform },
        listener,
      );
    const isUpdate = engineCommandFor(
      "install",
      engine,
      platform,
      cursorAgentInstalled(environment),
      environment,
    );
    let result = isUpdate ? await runEngineCommand(parts, { action: "install", engine }) : await fully();
    // Exit code 0 alone does not prove that the app can be used. Any other ending of the update is
    // returned as it is, without a full install.
    if (isUpdate && result.ok && result.code === 0)
      result = (await reachable()) ? { ...result, diagnostic: "cursor-update: exit=0" } : await fully();
    if (result.diagnostic === undefined) return result;
    // Empty parts are left out, and the beginning is kept when the text is too long.
    const diagnostic = [result.diagnostic, found].filter(Boolean).join("\n").slice(0, MAX_DIAGNOSTIC);
    return { ...result, diagnostic };
  }

  const isUnconnected = async (engine: EngineId) =>
    lacksAdapter(await find(engine, false).catch(() => undefined));

  async function install(run: EngineRun): Promise<EngineResult> {
    const { engine, listener } = run;
    const isThere = await isUnconnected(engine);
    const result: EngineResult = isThere ? { ok: true, code: 0, step: "adapter" } : await installApp(run);
    // Asked again because an app that was just installed may turn out to lack its adapter. If it
    // does not, the app's own result stands, failed or not.
    if (!isThere && !(await isUnconnected(engine))) return result;
    listener.onStep("adapter");
    listener.onProgress({ step: "adapter", index: 1, count: 1, percent: null });
    const failure = await installAdapter(parts.adapters, engine);
    // Whoever asks next is to hear of it. The person may have helped themselves meanwhile.
    const harness = await find(engine, true).catch(() => undefined);
    if (failure === undefined || harness?.installed) return result;
    // Redacted before it is cut, since a cut could leave half of something that is then no longer
    // recognised. The end is kept here.
    const detail = redactText(failure, "").slice(-MAX_DIAGNOSTIC);
    return { ok: false, error: "no_adapter", detail, diagnostic: detail };
  }

  /** These are run by the command under which the Runtime found them, and by no other. */
  async function launchOf(engine: EngineId): Promise<EngineLaunch | undefined> {
    // For the other engines undefined lets resolveCommand keep its own command.
    if (engine !== "codex" && engine !== "opencode" && engine !== "vibe") return undefined;
    // A lookup that throws here is not caught until the runner below, so the action ends as
    // "failed" before any command is run.
    const { command_path, command_args } = (await find(engine, false)) ?? {};
    return command_path === undefined ? undefined : { command_path, command_args };
  }

  return async (run) => {
    const { action, engine, listener, signal } = run;
    let result: EngineResult;
    try {
      result =
        action === "install"
          ? await install(run)
          : await runEngineCommand(parts, {
              action,
              engine,
              signal,
              launch: await launchOf(engine),
              onOutput: listener.onOutput,
            });
    } catch (error) {
      reportMainError(error, { site: "main.engine.listing" });
      return { ok: false, error: "failed" };
    }
    observe(action, engine, result);
    return result;
  };
}

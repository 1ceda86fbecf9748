import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { ENGINE_IDS, type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { Harness, ModelsOutput, Quota, RoutingReason } from "@mivo/shared/runtime/protocol/harness";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { type Agent, AgentError, type AgentListener, type AgentStart } from "./agent";
import { AI_APPS } from "./apps";
import { catalogueOf } from "./catalogue";
import { type Environment, folderForLooks, LOOKS } from "./environment";
import { within } from "./fence";
import { createFirstStarts } from "./first-starts";
import type { Harnesses, PastWork } from "./harnesses";
import { createKnownModels } from "./known-models";
import { createLaunches, NOT_INSTALLED } from "./launches";
import { makeState } from "./opencode-state";
import { createPlanLimits } from "./plan-limits";
import type { Probe } from "./probe";
import { createProbes } from "./probes";
import { createRouting } from "./routing";
import { createSpareProcess } from "./spare-process";
import type { PlanWindow } from "./unsettled";

/** The window that opens with the Runtime comes first, and the first chat still finds the answers. */
const ASK_AFTER_MS = 3000;

/** What Antigravity says on a Linux that does not have the group. */
const NO_GROUP_NOBODY = "Group nobody not found";

const SILENT: AgentListener = {
  text() {},
  event() {},
  contextUsage() {},
  turnUsage() {},
  begins() {},
  background() {},
  permission: async () => "cancelled",
  question: async () => null,
  missed() {},
  exited() {},
};

export function createHarnesses(context: RuntimeContext, environment: Environment = process.env): Harnesses {
  const { membership } = context;
  const probes = createProbes(context, environment);
  const modelReads = new Map<EngineId, Promise<ModelsOutput>>();
  const agents = new Set<Agent>();
  const spare = createSpareProcess();
  const firstStarts = createFirstStarts();
  const plans = createPlanLimits(context);
  const models = createKnownModels(context);
  const launches = createLaunches(context.directory, environment);
  let asking: NodeJS.Timeout | undefined;

  /** Where the app itself chooses, it knows nothing of what the person has switched off. */
  async function avoidModelsOff(id: EngineId, agent: Agent): Promise<void> {
    const off = new Set(models.picks(id).disabled_models);
    if (off.size === 0) return;
    const { all } = agent.models;
    const isOn = (model: (typeof all)[number]) => !off.has(model.id) && !off.has(model.resolvedModel ?? "");
    const current = all.find((model) => model.id === agent.model);
    const other = current && !isOn(current) && all.find(isOn);
    if (!other) return;
    try {
      await agent.setModel(other.id);
    } catch (error) {
      await agent.close();
      throw error;
    }
  }

  function describe(id: EngineId, found: Probe): Harness {
    const { capabilities, steering } = AI_APPS[id];
    const resets_at = plans.current(id)?.resets_at ?? null;
    const modelsOff = models.areOff(id, found);
    const quota: Quota = {
      five_hour: plans.window(id, "five_hour"),
      weekly: plans.window(id, "weekly"),
      ...(resets_at !== null && { unknown: { used_percent: 100, resets_at } }),
    };
    return {
      ...(found.path === null ? {} : { command_path: found.path }),
      id,
      adapter: id,
      enabled: true,
      // With a path all the same: what is missing is between the app and Mivo.
      installed: found.path !== null && found.canSpeak,
      ...(found.isSilent && { probe_timed_out: true }),
      ...(found.diagnostic === null ? {} : { install_diagnostic: found.diagnostic }),
      ...(found.diagnostic?.includes(NO_GROUP_NOBODY) && { prerequisite: "linux_group_nobody" as const }),
      ...(modelsOff && { models_off: true as const }),
      version: found.version,
      logged_in: found.signedIn,
      capabilities,
      health: !found.canSpeak ? "unknown" : found.isHealthy ? "healthy" : "unhealthy",
      quota: Object.values(quota).some((window) => window !== null) ? quota : null,
      routing_reason: reasonOf(found, modelsOff, resets_at),
      steering,
    };
  }

  function idOf(harness: string): EngineId {
    const id = EngineIdSchema.safeParse(harness);
    return id.success ? id.data : refuse("harness_not_found", "There is no such AI app", { harness });
  }

  const openWith = async (
    id: EngineId,
    start: AgentStart,
    listener: AgentListener,
    signal?: AbortSignal,
  ): Promise<Agent> => {
    let agent: Agent | null = null;
    const exited = () => {
      if (agent) agents.delete(agent);
      listener.exited();
    };
    const planUsage = (windows: readonly PlanWindow[]) => plans.noteUsage(id, windows);
    // The protocol takes long to load, and nobody speaks it while the Runtime starts.
    const { openAgent } = await import("./open-agent");
    const failed = () => probes.noteWork(id, false);
    const heard = { ...listener, exited, planUsage, failed };
    try {
      const command = launches.command(id, start);
      agent = await openAgent(AI_APPS[id], command, start, heard, { firstStarts, spare, signal });
    } catch (error) {
      if (!signal?.aborted) failed();
      throw error;
    }
    agents.add(agent);
    probes.noteWork(id, true);
    return agent;
  };

  async function readModels(id: EngineId, found: Probe): Promise<ModelsOutput> {
    // Coworkers can put nothing there that the app would run or obey.
    const cwd = join(context.directory, LOOKS);
    await mkdir(cwd, { recursive: true });
    let agent: Agent | undefined;
    try {
      agent = await openWith(
        id,
        {
          cwd,
          mode: "auto" as const,
          model: null,
          effort: null,
          fast: null,
          directories: [],
          conversation: null,
          tools: context.coworkerEndpoint(""),
          gate: null,
          fence: await context.fenceForLooks(),
          variables: {},
          secrets: {},
          connectors: [],
        },
        SILENT,
      );
      const output = catalogueOf(id, agent);
      models.keep(id, found, output);
      return output;
    } finally {
      await agent?.close();
    }
  }

  return {
    start() {
      plans.start();
      asking = setTimeout(() => {
        plans.watch();
        probes.askAll().catch((error: unknown) => {
          context.log("warn", "The AI apps could not be looked at", { error: String(error) });
        });
      }, ASK_AFTER_MS);
      asking.unref();
    },
    async list({ refresh = false, isCertain = false, harness, anew = false } = {}) {
      const ids = harness === undefined ? ENGINE_IDS : [idOf(harness)];
      if (anew)
        for (const id of ids) {
          models.drop(id);
          plans.end(id);
        }
      return Promise.all(
        ids.map(async (id) => {
          if (refresh || isCertain || harness !== undefined)
            return describe(id, await probes.ask(id, refresh));
          const { probe, isStale } = await probes.recall(id);
          return { ...describe(id, probe), ...(isStale && { stale: true }) };
        }),
      );
    },
    async models(harness) {
      const id = idOf(harness);
      const { probe } = await probes.recall(id);
      if (probe.path === null) refuse("harness_not_installed", "The AI app is not installed", { harness });
      const known = models.known(id, probe);
      if (known && !known.isOld) return known.output;
      let reading = modelReads.get(id);
      if (!reading) {
        reading = readModels(id, probe).finally(() => modelReads.delete(id));
        modelReads.set(id, reading);
      }
      const read = reading.catch((error: unknown) => refuseForAgent(error, id));
      if (!known) return read;
      // Nobody waits for what is new, or hears that there is nothing.
      read.catch(() => {});
      return known.output;
    },
    forget(harness) {
      spare.end();
      models.drop(idOf(harness));
      plans.forget(idOf(harness));
    },
    planUsage: (harness) => plans.usage(idOf(harness)),
    limitSeenAt: (harness) => plans.current(idOf(harness))?.at ?? null,
    picks: (harness) => models.picks(idOf(harness)),
    async requireModel(harness, model) {
      const id = idOf(harness);
      const { disabled_models: off } = models.picks(id);
      if (off.length === 0) return;
      const { probe } = await probes.recall(id);
      const areAllOff = models.areOff(id, probe);
      if (!areAllOff && !(model !== null && off.includes(model))) return;
      const reason = areAllOff ? "models_disabled" : "model_disabled";
      refuse("no_harness_available", "The person has switched the model off", { harness, reason });
    },
    setPicks(picks) {
      models.pick(idOf(picks.harness), picks);
      context.notices.publish({ type: "tools" });
      return picks;
    },
    route: createRouting({ membership, probes, idOf, describe }),
    open: async (harness, start, listener, signal) => {
      const id = idOf(harness);
      const agent = await openWith(id, start, listener, signal);
      if (start.model === null) await avoidModelsOff(id, agent);
      return agent;
    },
    async getReady(harness, start, signal) {
      const id = idOf(harness);
      const command = launches.command(id, start);
      const { hasAnswered, launchFor, startApp } = await import("./app-process");
      const app = AI_APPS[id];
      if (firstStarts.isUnderWay(app)) return;
      const launch = launchFor(app, command, start);
      spare.keep(launch, () => firstStarts.start(app, () => startApp(app, launch), hasAnswered), signal);
    },
    async pastWork() {
      const works = ENGINE_IDS.map(async (harness) => {
        const launch = launches.of(harness);
        if (!launch) return [];
        const { listConversations } = await import("./protocol");
        const state = harness === "opencode" ? makeState(environment) : null;
        const command = { ...launch, env: { ...launch.env, ...state?.env } };
        const fence = await context.fenceForLooks();
        const look = () => listConversations(within(fence, command), folderForLooks(environment));
        const conversations = await firstStarts.start(AI_APPS[harness], look, async () => {});
        state?.remove();
        return conversations.map(({ cwd, updatedAt }): PastWork => {
          const at = Date.parse(updatedAt ?? "");
          return { harness, cwd, at: Number.isNaN(at) ? null : at };
        });
      });
      return (await Promise.all(works)).flat();
    },
    async stop() {
      clearTimeout(asking);
      plans.stop();
      spare.end();
      await Promise.all([probes.stop(), ...[...agents].map((agent) => agent.close())]);
    },
  };
}

function reasonOf(
  { path, canSpeak, isHealthy, signedIn }: Probe,
  modelsOff: boolean,
  limitedUntil: number | null,
): RoutingReason {
  if (path === null || !canSpeak) return "not_installed";
  if (!isHealthy) return "unhealthy";
  if (signedIn === false) return "not_logged_in";
  if (modelsOff) return "not_selected";
  return limitedUntil === null ? "eligible" : "rate_limited";
}

/** Passes an AI app's own error on as a refusal. */
export function refuseForAgent(error: unknown, harness: string): never {
  if (!(error instanceof AgentError)) throw error;
  const { failure } = error;
  if (failure.type === "login_required") refuse("login_required", failure.message, { harness });
  if (failure.type === "failed" && failure.code === NOT_INSTALLED)
    refuse(NOT_INSTALLED, failure.message, { harness });
  refuse("harness_error", failure.message, { harness });
}

import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { lacksAdapter } from "@mivo/shared/engines/adapter";
import { type ModelPicks, ModelPicksSchema } from "@mivo/shared/engines/contract";
import { ENGINE_IDS, type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import {
  type Harness,
  type ModelsOutput,
  ModelsOutputSchema,
  type Quota,
  type QuotaWindow,
  type RoutingCandidate,
  type RoutingReason,
} from "@mivo/shared/runtime/protocol/harness";
import { parseJson } from "@mivo/shared/values/json";
import { LONGEST_TIMER_MS } from "@mivo/shared/values/schedule";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { type Agent, AgentError, type AgentListener, type AgentStart } from "./agent";
import type { SessionCommand } from "./app-process";
import { AI_APPS, absenceOf } from "./apps";
import { catalogueOf } from "./catalogue";
import { coworkerEnvironment, type Environment, findCommand, folderForLooks, LOOKS } from "./environment";
import { within } from "./fence";
import { createFirstStarts } from "./first-starts";
import type { Harnesses, PastWork, PlanUsage } from "./harnesses";
import { providerVariables } from "./opencode-providers";
import { makeState } from "./opencode-state";
import type { Probe } from "./probe";
import { createProbes } from "./probes";
import type { LaunchCommand } from "./protocol";
import { createSpareProcess } from "./spare-process";
import { findSpeaker, type Speaker } from "./speakers";
import type { PlanWindow } from "./unsettled";

const PICKS = "_model_picks";
const PLAN_USAGE = "_plan_usage";
/** By AI app: until when its usage limits count no more. */
const LIMITS_OVER = "_limits_over";
/** The window that opens with the Runtime comes first, and the first chat still finds the answers. */
const ASK_AFTER_MS = 3000;

/** Makers add models without a new version of their app. */
const MODELS_KEPT_MS = 24 * 3_600_000;
const KnownModelsSchema = z.object({ at: z.number(), output: ModelsOutputSchema });

/** What Antigravity says on a Linux that does not have the group. */
const NO_GROUP_NOBODY = "Group nobody not found";

const NOT_INSTALLED = "harness_not_installed";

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
  const { database, records, now } = context;
  const probes = createProbes(context, environment);
  const modelReads = new Map<EngineId, Promise<ModelsOutput>>();
  const agents = new Set<Agent>();
  const spare = createSpareProcess();
  const firstStarts = createFirstStarts();
  let asking: NodeJS.Timeout | undefined;

  const selectLimit = database.prepare<[string], { at: number; resets_at: number | null }>(
    `SELECT at, json_extract(payload_json, '$.resets_at') AS resets_at FROM events
     WHERE type = 'rate_limited' AND json_extract(payload_json, '$.harness') = ?
     ORDER BY at DESC, session_id DESC, seq DESC LIMIT 1`,
  );
  // The list of types is that of the index.
  const selectLaterWork = database.prepare<{ id: string; at: number }, unknown>(
    `SELECT 1 FROM sessions WHERE harness_id = @id AND state = 'done' AND last_event_at > @at AND EXISTS (
       SELECT 1 FROM events WHERE session_id = sessions.id AND at > @at AND type = 'done'
         AND type IN ('done', 'error', 'rate_limited', 'permission_request', 'permission_resolved')) LIMIT 1`,
  );
  const selectModels = database.prepare<[string, string], { value_json: string }>(
    "SELECT value_json FROM harness_results WHERE harness_id = ? AND kind = 'models' AND fingerprint = ?",
  );
  const deleteModels = database.prepare(
    "DELETE FROM harness_results WHERE harness_id = ? AND kind = 'models'",
  );
  const storeModels = database.prepare(
    `INSERT INTO harness_results (harness_id, kind, fingerprint, value_json) VALUES (?, 'models', ?, ?)
     ON CONFLICT DO UPDATE SET fingerprint = excluded.fingerprint, value_json = excluded.value_json`,
  );

  const forgetLimit = (id: EngineId) => records.put(LIMITS_OVER, id, { at: now() });
  const limitsOverAt = (id: EngineId) =>
    (records.get(LIMITS_OVER, id)?.value as { readonly at: number } | undefined)?.at ?? 0;

  /** The usage limit that the app last reported; null when it has ended or was forgotten, or the app has worked since. */
  function currentLimit(id: EngineId): { readonly at: number; readonly resets_at: number } | null {
    const { at, resets_at } = selectLimit.get(id) ?? { at: 0, resets_at: null };
    if (resets_at === null || resets_at <= now() || at <= limitsOverAt(id)) return null;
    if (selectLaterWork.get({ id, at })) return null;
    return { at, resets_at };
  }

  /** Wakes up when the next of the known usage limits is over. */
  let limitEnd: NodeJS.Timeout | undefined;
  function awaitLimitEnd(): void {
    clearTimeout(limitEnd);
    const ends = ENGINE_IDS.flatMap((id) => currentLimit(id)?.resets_at ?? []);
    if (ends.length === 0) return;
    limitEnd = setTimeout(tellOfLimits, Math.min(Math.min(...ends) - now(), LONGEST_TIMER_MS));
    limitEnd.unref();
  }
  /** Whoever shows the AI apps looks again. */
  function tellOfLimits(): void {
    context.notices.publish({ type: "tools" });
    awaitLimitEnd();
  }

  /** Where the app itself chooses, it knows nothing of what the person has switched off. */
  async function avoidModelsOff(id: EngineId, agent: Agent): Promise<void> {
    const off = new Set(readPicks(id).disabled_models);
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

  const modelsFingerprint = ({ path, version }: Probe) => JSON.stringify([path, version]);
  function knownModels(id: EngineId, found: Probe): z.infer<typeof KnownModelsSchema> | undefined {
    const text = selectModels.get(id, modelsFingerprint(found))?.value_json;
    return KnownModelsSchema.safeParse(parseJson(text ?? "")).data;
  }

  function readPicks(id: EngineId): ModelPicks {
    const stored = ModelPicksSchema.safeParse(records.get(PICKS, id)?.value);
    return stored.data ?? { harness: id, disabled_models: [] };
  }

  const readPlan = (id: EngineId) => (records.get(PLAN_USAGE, id)?.value as PlanUsage | undefined) ?? null;

  /** Of the whole app, as long as the window has not begun anew. */
  function planWindow(id: EngineId, kind: PlanWindow["kind"]): QuotaWindow | null {
    const found = readPlan(id)?.windows.find((window) => window.kind === kind && window.model === null);
    if (!found || found.used_percent === null || (found.resets_at ?? Infinity) <= now()) return null;
    return { used_percent: found.used_percent, resets_at: found.resets_at };
  }

  /** The person has switched off every model that the app has. */
  function areModelsOff(id: EngineId, found: Probe): boolean {
    const { disabled_models: off } = readPicks(id);
    const models = off.length > 0 ? (knownModels(id, found)?.output.models ?? []) : [];
    return models.length > 0 && models.every((model) => off.includes(model.id));
  }

  function describe(id: EngineId, found: Probe): Harness {
    const { capabilities, steering } = AI_APPS[id];
    const resets_at = currentLimit(id)?.resets_at ?? null;
    const modelsOff = areModelsOff(id, found);
    const quota: Quota = {
      five_hour: planWindow(id, "five_hour"),
      weekly: planWindow(id, "weekly"),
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

  /** What Mivo installed to speak for an app does not bring the app along. */
  function spokenFor(id: EngineId, { isAdapter }: Speaker): Record<string, string> {
    const { command, spokenFor: variable } = AI_APPS[id];
    const path = isAdapter ? findCommand(command, environment) : null;
    return variable === undefined || path === null ? {} : { [variable]: path };
  }

  function launchOf(id: EngineId): LaunchCommand | null {
    const speaker = findSpeaker(AI_APPS[id], environment);
    // What speaks for an app starts without it, too, and then fails in words of its own.
    if (!speaker || findCommand(AI_APPS[id].command, environment) === null) return null;
    const own = id === "opencode" ? providerVariables(context.directory, environment) : {};
    const settings = { ...AI_APPS[id].environment, ...own };
    return {
      path: speaker.path,
      args: speaker.args,
      env: { ...coworkerEnvironment(environment), ...spokenFor(id, speaker), ...settings },
    };
  }

  /** The command as it runs for one start. */
  function commandFor(
    id: EngineId,
    launch: LaunchCommand | null,
    { fence, variables, secrets }: AgentStart,
  ): SessionCommand {
    if (!launch) {
      throw new AgentError({
        type: "failed",
        message: absenceOf(AI_APPS[id]),
        code: NOT_INSTALLED,
      });
    }
    return {
      ...within(fence, launch),
      env: { ...launch.env, ...variables, ...secrets },
      common: { ...coworkerEnvironment(environment), ...variables },
    };
  }

  const openWith = async (
    id: EngineId,
    launch: LaunchCommand | null,
    start: AgentStart,
    listener: AgentListener,
    signal?: AbortSignal,
  ): Promise<Agent> => {
    let agent: Agent | null = null;
    const exited = () => {
      if (agent) agents.delete(agent);
      listener.exited();
    };
    const planUsage = (windows: readonly PlanWindow[]) => {
      records.put(PLAN_USAGE, id, { at: now(), windows: windows.map((window) => ({ ...window })) });
    };
    // The protocol takes long to load, and nobody speaks it while the Runtime starts.
    const { openAgent } = await import("./open-agent");
    const failed = () => probes.noteWork(id, false);
    const heard = { ...listener, exited, planUsage, failed };
    try {
      const command = commandFor(id, launch, start);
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
        launchOf(id),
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
      storeModels.run(id, modelsFingerprint(found), JSON.stringify({ at: now(), output }));
      return output;
    } finally {
      await agent?.close();
    }
  }

  return {
    start() {
      context.notices.subscribe((notice) => {
        // Once it is stored.
        if (notice.type === "event" && notice.event.type === "rate_limited") setImmediate(tellOfLimits);
      });
      asking = setTimeout(() => {
        awaitLimitEnd();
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
          deleteModels.run(id);
          forgetLimit(id);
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
      const known = knownModels(id, probe);
      if (known && now() - known.at < MODELS_KEPT_MS) return known.output;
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
      deleteModels.run(idOf(harness));
      records.remove(PLAN_USAGE, harness);
      forgetLimit(idOf(harness));
      tellOfLimits();
    },
    planUsage: (harness) => readPlan(idOf(harness)),
    limitSeenAt: (harness) => currentLimit(idOf(harness))?.at ?? null,
    picks: (harness) => readPicks(idOf(harness)),
    async requireModel(harness, model) {
      const id = idOf(harness);
      const { disabled_models: off } = readPicks(id);
      if (off.length === 0) return;
      const { probe } = await probes.recall(id);
      const areAllOff = areModelsOff(id, probe);
      if (!areAllOff && !(model !== null && off.includes(model))) return;
      const reason = areAllOff ? "models_disabled" : "model_disabled";
      refuse("no_harness_available", "The person has switched the model off", { harness, reason });
    },
    setPicks(picks) {
      records.put(PICKS, idOf(picks.harness), picks);
      context.notices.publish({ type: "tools" });
      return picks;
    },
    async route({ harness, among = ENGINE_IDS, requires, scope, isPatient = false }) {
      const named = harness === null ? null : idOf(harness);
      const ids = named === null ? among.map(idOf) : [named];
      const earlier = ids.filter(probes.hasAnswered);
      const look = async (probe: (id: EngineId) => Promise<Probe>) => {
        const found = await Promise.all(
          ids.map(async (id) => {
            const own = describe(id, await probe(id));
            return scope === undefined ? own : context.membership.describe(scope, own);
          }),
        );
        const candidates = found.map(({ id, capabilities, routing_reason }): RoutingCandidate => {
          const isAble = requires.every((capability) => capabilities.includes(capability));
          const reason = routing_reason === "eligible" && !isAble ? "missing_capability" : routing_reason;
          return { id, eligible: reason === "eligible", reason };
        });
        return { found, candidates, chosen: candidates.find(({ eligible }) => eligible) };
      };
      // Nobody waits for a broken app while another one can work.
      const known = await look(probes.latest);
      const { found, candidates, chosen } = known.chosen
        ? known
        : await look((id) => (earlier.includes(id) ? probes.ask(id) : probes.latest(id)));
      if (chosen) return { harness: chosen.id, reason: named === null ? "eligible" : "explicit", candidates };
      const reason = named === null ? null : candidates[0]?.reason;
      // A used-up quota does not keep a chat from starting: its first message waits.
      if (named !== null && reason && (reason === "rate_limited" || (isPatient && TOLD_AT_WORK.has(reason))))
        return { harness: named, reason: "explicit", candidates };
      if (reason === "not_installed")
        refuse("harness_not_installed", "The AI app is not installed", {
          harness,
          ...(lacksAdapter(found[0]) && { reason: "no_adapter" }),
        });
      if (reason === "not_logged_in") refuse("login_required", "The AI app needs a login", { harness });
      return refuse("no_harness_available", "No AI app is available", { candidates });
    },
    open: async (harness, start, listener, signal) => {
      const id = idOf(harness);
      const agent = await openWith(id, launchOf(id), start, listener, signal);
      if (start.model === null) await avoidModelsOff(id, agent);
      return agent;
    },
    async getReady(harness, start, signal) {
      const id = idOf(harness);
      const command = commandFor(id, launchOf(id), start);
      const { hasAnswered, launchFor, startApp } = await import("./app-process");
      const app = AI_APPS[id];
      if (firstStarts.isUnderWay(app)) return;
      const launch = launchFor(app, command, start);
      spare.keep(launch, () => firstStarts.start(app, () => startApp(app, launch), hasAnswered), signal);
    },
    async pastWork() {
      const works = ENGINE_IDS.map(async (harness) => {
        const launch = launchOf(harness);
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
      clearTimeout(limitEnd);
      spare.end();
      await Promise.all([probes.stop(), ...[...agents].map((agent) => agent.close())]);
    },
  };
}

/** What an AI app itself tells as soon as it is to work. */
const TOLD_AT_WORK: ReadonlySet<string> = new Set<RoutingReason>(["unhealthy", "not_logged_in"]);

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

import { join } from "node:path";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { ConnectorLeftOut } from "@mivo/shared/runtime/protocol/session";
import { COMPUTER_SERVER } from "@mivo/shared/tools/tables";
import type { RuntimeContext } from "../context";
import { makeTemporaryFolder, removeTemporaryFolder, temporaryVariables } from "../folders/temporary-folder";
import { isWithin } from "../folders/work-folders";
import {
  type Agent,
  AgentError,
  type AgentListener,
  type AgentStart,
  type ConnectorServer,
  type PermissionDecision,
  type PermissionQuestion,
} from "../harness/agent";
import { AI_APPS } from "../harness/apps";
import { NO_FENCE } from "../harness/fence";
import type { MissedServer } from "../harness/unsettled";
import { fenceOf, planFence, READS_UNASKED } from "../limits/limits-fence";
import { createFolderSettings } from "./folder-settings";
import type { Outgoing } from "./outbox";
import type { Record } from "./session-log";
import type { SessionRow, SessionStore } from "./store";

const NOT_WITHOUT_FOLDER =
  "This AI app cannot start here without the settings that the folder brings along. Allow them, or choose another AI app.";
const CANNOT_HOLD = `${READS_UNASKED}, so the limits of this chat cannot hold.`;

interface AgentProcessPorts {
  readonly context: RuntimeContext;
  readonly store: SessionStore;
  readonly record: Record;
  readonly row: () => SessionRow;
  readonly listener: Omit<AgentListener, "exited" | "missed">;
  /** Asks the person in the turn under way. */
  ask(question: PermissionQuestion): Promise<PermissionDecision>;
}

export type AgentProcess = ReturnType<typeof createAgentProcess>;

/** The process of a session's AI app, which is started when it is needed. */
export function createAgentProcess(
  id: string,
  { context, store, record, row, listener, ask }: AgentProcessPorts,
) {
  const { harnesses, connectors, attachments } = context;
  let agent: Agent | null = null;
  let opening: { readonly opened: Promise<Agent>; readonly abort: AbortController } | null = null;
  /** Where the AI app finds the person's files. */
  let filesFolder: string | null = null;
  /** Where it puts what nobody has to keep. */
  let temporary: string | null = null;
  /** The AI app lost the conversation and has to be told what it was about. */
  let isFresh = false;
  let servers: readonly string[] = [];
  let hasAsked = false;
  /** It was ended because it does not ask before its steps. */
  let isCareless = false;
  /** It works without Mivo's tools; null: nobody has looked yet. */
  let isToolless: boolean | null = null;
  /** When it last gave a sign of life, or was needed. */
  let activeAt = context.now();
  const folder = createFolderSettings(context, () => {
    const { harness_id, cwd } = row();
    return { app: AI_APPS[EngineIdSchema.parse(harness_id)], cwd };
  });

  /** What an AI app takes only at its start. */
  const limitsAtStart = (chat = store.limitsPlaceOf(id)) => ({
    obeysFolder: folder.isObeyed(),
    keepsOffWeb: chat !== null && context.limits.keepOffWeb(chat),
    plan: planFence(context, chat, row().cwd),
  });
  let startedWith: ReturnType<typeof limitsAtStart> | null = null;
  let fence = NO_FENCE;

  /** No hook keeps it from what a limit is about, and no fence either. */
  function canReadUnasked(): boolean {
    const chat = store.limitsPlaceOf(id);
    const { harness_id, cwd } = row();
    const app = EngineIdSchema.parse(harness_id);
    return chat !== null && context.limits.canReadUnasked(chat, app, cwd, fence.holds());
  }

  async function open(signal: AbortSignal): Promise<Agent> {
    const session = row();
    let opened: Agent | null = null;
    const chat = store.workplaceOf(id);
    const app = EngineIdSchema.parse(session.harness_id);
    const forStart = await connectors.forStart({
      session: id,
      app,
      chat,
      cwd: session.cwd,
      signal,
      waits: () => record([], () => {}),
    });
    filesFolder = attachments.folderOf(id);
    const limits = limitsAtStart();
    startedWith = limits;
    const hidden = limits.obeysFolder ? [] : folder.toHide();
    fence = await fenceOf(context, limits.plan, hidden);
    if (!hidden.every(({ path }) => fence.kept.some((kept) => isWithin(kept.path, path)))) {
      folder.forgetAnswer();
      throw new AgentError({ type: "failed", message: NOT_WITHOUT_FOLDER, code: "harness_error" });
    }
    if (canReadUnasked())
      throw new AgentError({ type: "failed", message: CANNOT_HOLD, code: "harness_error" });
    hasAsked = false;
    temporary = makeTemporaryFolder(id);
    const endpoint = context.coworkerEndpoint(id);
    const screen: ConnectorServer = {
      id: COMPUTER_SERVER,
      name: COMPUTER_SERVER,
      way: { type: "http", url: endpoint.screen, headers: { Authorization: `Bearer ${endpoint.token}` } },
    };
    const own = forStart.usesComputer ? [screen] : [];
    const start: AgentStart = {
      cwd: session.cwd,
      mode: session.mode,
      model: session.model,
      effort: session.effort_level,
      fast: session.fast,
      directories: [...session.writable_dirs, temporary, ...(filesFolder === null ? [] : [filesFolder])],
      conversation: session.native_handle,
      tools: endpoint,
      gate: {
        url: endpoint.gate,
        folder: join(context.directory, "hooks"),
        keepsOffWeb: limits.keepsOffWeb,
        instead: limits.obeysFolder ? null : folder.words(),
      },
      fence: fence.command,
      variables: {
        ...temporaryVariables(temporary),
        // What stands in the place of programs asks there.
        ...(fence.command.length > 0 && { RUNTIME_GATE: endpoint.gate }),
        ...(chat?.project_id && (await context.projectSecrets.variables(chat.project_id))),
      },
      connectors: [...own, ...forStart.servers],
    };
    servers = start.connectors.map(({ name }) => name);
    const exited = () => {
      if (agent === opened) agent = null;
    };
    const refusals = new Map<string, ConnectorLeftOut["reason"]>();
    let addedByApp: readonly string[] = [];
    const started = () => connectors.started(id, chat, forStart, refusals, addedByApp);
    /** Until the app is there, nobody needs to hear more of its connectors. */
    const tellMore = () => {
      if (agent !== null && agent === opened) record([], started);
    };
    const missed = ({ name, reason }: MissedServer) => {
      const connector = forStart.servers.find((server) => server.name === name);
      if (!connector)
        return listener.event({
          type: "warning",
          payload: { message: `The AI app could not connect to ${name}` },
        });
      refusals.set(connector.id, reason);
      tellMore();
    };
    void forStart.addedByApp.then((names) => {
      addedByApp = names;
      if (names.length > 0) tellMore();
    });
    opened = await harnesses.open(session.harness_id, start, { ...listener, exited, missed }, signal);
    agent = opened;
    const { conversation, startedFresh, model, isFast } = opened;
    for (const connector of opened.unsupportedConnectors) refusals.set(connector, "unsupported_by_ai_app");
    started();
    isFresh = startedFresh !== null;
    record(isFresh ? [{ type: "resumed_fresh", payload: { reason: startedFresh ?? "" } }] : [], () =>
      store.change(id, {
        native_handle: conversation,
        model: model ?? session.model,
        // The model may have no faster way.
        ...(session.fast !== null && { fast: isFast === true }),
      }),
    );
    // The person may have wanted to be asked again while the app started.
    const { mode } = row();
    if (mode !== session.mode) {
      await opened.setMode(mode).catch(async (error: unknown) => {
        await rest();
        throw error;
      });
    }
    return opened;
  }

  /** Ends the process; the conversation goes on with the next message. */
  async function rest(): Promise<void> {
    const resting = agent;
    agent = null;
    await resting?.close();
    if (temporary !== null && !agent && !opening) removeTemporaryFolder(temporary);
  }

  function ready(): Promise<Agent> {
    activeAt = context.now();
    if (agent) return Promise.resolve(agent);
    if (!opening) {
      const abort = new AbortController();
      const opened = open(abort.signal).finally(() => {
        opening = null;
      });
      opening = { opened, abort };
    }
    return opening.opened;
  }

  /** It was started under other limits, of a kind that it only takes then. */
  const isOutdated = () =>
    agent !== null && (canReadUnasked() || JSON.stringify(limitsAtStart()) !== JSON.stringify(startedWith));

  return {
    rest,
    servers: () => servers,
    /** The folders that its fence keeps from it: none where it has a hand on the person's screen, outside the fence. */
    fenced: () => ((agent || opening) && !servers.includes(COMPUTER_SERVER) ? fence.holds() : []),
    /** Whether it has asked before any of its calls since its start. */
    hasAsked: () => hasAsked,
    noteAsked(): void {
      hasAsked = true;
    },
    isOutdated,
    /** It has run a step that it should have asked about first. */
    endCareless(): void {
      isCareless = true;
      void rest();
    },
    isCareless: () => isCareless,
    lacksTools(): boolean {
      isToolless ??= store.lacksTools(id);
      return isToolless;
    },
    noteTools(areThere: boolean): void {
      isToolless = !areThere;
    },
    noteActivity(): void {
      activeAt = context.now();
    },
    activeAt: () => activeAt,
    /** The AI app, where it runs and is ready. */
    agent: () => agent,
    isOpening: () => opening !== null,
    /** Rejects with an `AgentError`. */
    ready,
    /** The AI app as a message needs it; no message goes out under limits that are still being worked out. */
    async readyFor({ attachments: files }: Outgoing, signal: AbortSignal): Promise<Agent> {
      isCareless = false;
      if (store.workplaceOf(id)) await folder.settle(ask, signal);
      // It only takes connectors, folders and some of its limits at its start, and may see since an update.
      const isBlind = agent?.takesPictures === false && files.some(({ kind }) => kind === "image");
      const lacksFiles = filesFolder !== attachments.folderOf(id);
      const needsStart =
        isBlind || lacksFiles || connectors.haveChanged(id, store.workplaceOf(id)) || isOutdated();
      if (agent && needsStart) await rest();
      const place = store.limitsPlaceOf(id);
      if (place) await context.limits.forJudge(place, signal);
      signal.throwIfAborted();
      return ready();
    },
    abortOpening: () => opening?.abort.abort(),

    isFresh: () => isFresh,
    /** The AI app knows again what the conversation is about. */
    wasTold(): void {
      isFresh = false;
    },
  };
}

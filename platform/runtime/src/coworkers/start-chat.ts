import { chatStart } from "@mivo/shared/coworkers/chat-start";
import type { StartPlace } from "@mivo/shared/coworkers/instructions/assemble";
import type { Locale } from "@mivo/shared/i18n/locales";
import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { appScopeOfRecord } from "@mivo/shared/records/owner-scope";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { personSideOf } from "../account/person-side";
import type { RuntimeContext } from "../context";
import { makeChatFolder } from "../folders/own-folders";
import { syncProviderOf } from "../folders/sync-folders";
import type { WorkPlace } from "../limits/binding-limits";
import { obstacleFor } from "../limits/limits-fence";
import { Refusal, refuse } from "../refusal";
import type { ScheduledRun } from "../sessions/sessions";
import { limitsReady, ownFacts, threadPlace } from "./start-facts";

// Chats that begin without the page: somebody gets a task that the person has approved, that is due, or that a teammate has for them.

interface ChatRequest extends WorkPlace {
  /** Names the first message for life: with the same key the same chat is meant. */
  readonly key: string;
  /** The thread of the project that the chat belongs to; the first chat of a thread leads it. */
  readonly thread_id: string | null;
  readonly title: string;
  readonly message: string;
  /** The person's language, where it is known. */
  readonly locale?: Locale;
  /** Where the coworker works, if not in the project; outside projects a chat gets a folder of its own else. */
  readonly folder?: string | undefined;
  readonly scheduled?: ScheduledTask;
  /** The message of a teammate, with which the chat begins. */
  readonly message_id?: string;
  /** What the person wants to change about the coworker. */
  readonly change?: ChangeContext;
  /** Another AI app than the coworker's own. */
  readonly harness?: string | undefined;
}

/** A trained task that runs by itself. */
interface ScheduledTask {
  readonly task_id: string;
  readonly run: ScheduledRun;
  /** What the coworker is told beside all else. */
  readonly briefing: string;
}

/** Starts a coworker's chat with its first message, once its limits are ready; gives the chat's id. */
export async function startCoworkerChat(
  context: RuntimeContext,
  request: ChatRequest,
  signal: AbortSignal,
): Promise<string> {
  const { directory, records, harnesses, sessions } = context;
  const { coworker_id, project_id, thread_id, key, scheduled, change, title } = request;
  const value = records.read("coworkers", coworker_id)?.value;
  if (!value) refuse("path_not_found", "The teammate does not exist any more", { coworker_id });
  const project = project_id === null ? null : openProject(context, project_id);
  const scope = appScopeOfRecord(value);

  const place = { coworker_id, project_id };
  await limitsReady(context, place, signal);
  // That may take minutes, and the person may want to be asked again meanwhile.
  const mode = modeFor(context, scope);
  const { harness } = await harnesses.route({
    harness: request.harness ?? value.engine,
    mode,
    requires: [],
    scope,
  });
  signal.throwIfAborted();
  const given = request.folder ?? project?.value.folder;
  const obstacle = await obstacleFor(context, place, EngineIdSchema.parse(harness), given ?? directory);
  if (obstacle !== null)
    refuse("harness_feature_unavailable", obstacle, { harness, reason: "limits_not_compiled" });

  const chatId = `ses_${newUuidV7(context.now())}`;
  const person = personSideOf(context);
  const start = chatStart({
    ...ownFacts(context, { id: coworker_id, value }, place),
    tasks: records.known("trained_tasks", { coworker_id }),
    person: { ...person, locale: request.locale ?? person.locale },
    briefing: scheduled?.briefing ?? "",
    place:
      project && thread_id !== null
        ? threadPlace(context, project, thread_id, value)
        : folderPlace(given ?? makeChatFolder(directory, chatId), project_id),
    message: {
      text: request.message,
      key,
      title,
      taskId: scheduled?.task_id,
      isAppOwned: scheduled !== undefined || change !== undefined,
    },
    chatId,
    key,
    mode,
    engine: harness,
    model: request.harness === undefined ? value.model : null,
    isChange: change !== undefined,
  });
  try {
    return (
      await sessions.spawn(
        { ...sessionTools.spawn.input().parse(start), app_scope: scope },
        { run: scheduled?.run, message_id: request.message_id, change },
      )
    ).session_id;
  } catch (error) {
    // An earlier attempt came this far.
    const { reason, session_id } = detailsOf(error);
    if (reason === "spawn_key_reused" && typeof session_id === "string") return session_id;
    throw error;
  }
}

const folderPlace = (folder: string, projectId: string | null): StartPlace => ({
  kind: "folder",
  folder,
  syncProvider: syncProviderOf(folder),
  projectId,
});

const detailsOf = (error: unknown) =>
  ((error instanceof Refusal && error.details) || {}) as Readonly<Record<string, unknown>>;

/** Whoever is first to work in a project leads it. */
export function leadIfNobodyDoes({ records }: RuntimeContext, project_id: string, coworker_id: string): void {
  records.change("projects", project_id, (project) =>
    project.lead_coworker_id === undefined ? { ...project, lead_coworker_id: coworker_id } : project,
  );
}

function openProject({ records }: RuntimeContext, id: string) {
  const value = records.read("projects", id)?.value;
  return value && !value.archived
    ? { id, value }
    : refuse("path_not_found", "The project does not exist any more", { project_id: id });
}

/** The mode that the person set for their chats, as far as it holds on this computer. */
function modeFor({ records, machinePolicy }: RuntimeContext, scope: string | undefined): SessionMode {
  return records.settings(scope)?.default_mode === "yolo" && machinePolicy.allowsActingWithoutAsking()
    ? "yolo"
    : "auto";
}

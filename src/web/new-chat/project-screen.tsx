import { useEffect, useMemo } from "react";
import type { Row } from "../chat/delivery/start/planner";
import type { ScreenFrame } from "../chat/screen/layout";
import { pickCoworker } from "../coworkers/pick";
import { useI18n } from "../i18n/use-i18n";
import { projectLead } from "../projects/lead";
import { folderBreadcrumb } from "../projects/suggestions";
import { newChatHash } from "../router/hashes";
import { type CurrentRoute, navigate, type TaskRun } from "../router/router";
import { currentDraft, newChatDraftKey, setDraftDestination } from "../stores/drafts";
import { useTablesLoaded } from "../stores/loaded";
import { useCoworkers, useFirstRun, useProjects } from "../stores/records";
import { Icon } from "../ui/icon";
import { Select } from "../ui/select";
import { useNewChatEngine } from "./engine-choice";
import { useProjectChatStart } from "./start";
import { NewChatView, UnavailableChat } from "./view";

interface ProjectNewChatScreenProps extends ScreenFrame {
  readonly route: Extract<CurrentRoute, { readonly name: "new" }>;
}

/** Where a person begins a thread in a project: with its lead, unless they choose another coworker. */
export function ProjectNewChatScreen({ route, platform, narrow }: ProjectNewChatScreenProps) {
  const project = useProjects().find(({ id, value }) => id === route.projectId && !value.archived);
  const coworkers = useCoworkers();
  const { first_coworker_id: firstId = null } = useFirstRun();
  const isLoaded = useTablesLoaded(["projects", "coworkers"]);
  const chosenId = useChosenLead(route);
  if (!isLoaded && !project) return null;
  if (!project) return <UnavailableChat />;
  const coworker =
    coworkers.find(({ id }) => id === route.coworkerId) ??
    coworkers.find(({ id }) => id === chosenId) ??
    projectLead(project, coworkers, firstId) ??
    pickCoworker(coworkers, firstId);
  if (!coworker) return <UnavailableChat />;
  return (
    <ThreadNewChatBody
      key={`${project.id}:${coworker.id}`}
      project={project}
      coworker={coworker}
      coworkers={coworkers}
      takeTaskRun={route.takeTaskRun}
      platform={platform}
      narrow={narrow}
    />
  );
}

/** Whom the person has chosen before for what they write here. Once it is on its way, the screen stays theirs. */
function useChosenLead(route: ProjectNewChatScreenProps["route"]): string | undefined {
  const isKnown = useTablesLoaded(["drafts"]);
  return useMemo(
    () => (isKnown ? currentDraft(newChatDraftKey(route.projectId, "")).destination?.coworker_id : undefined),
    [route, isKnown],
  );
}

interface ThreadNewChatBodyProps extends ScreenFrame {
  readonly project: Row<"projects">;
  readonly coworker: Row<"coworkers">;
  readonly coworkers: readonly Row<"coworkers">[];
  /** Gives the trained task that the person came to run. */
  readonly takeTaskRun: ProjectNewChatScreenProps["route"]["takeTaskRun"];
}

/** Starts the chat with the trained task, once nothing keeps chats from starting. */
function useRunRequest(
  take: ThreadNewChatBodyProps["takeTaskRun"],
  startWith: (run: TaskRun) => Promise<void>,
  isBlocked: boolean,
): void {
  useEffect(() => {
    const run = isBlocked ? undefined : take?.();
    if (run) void startWith(run);
  }, [take, startWith, isBlocked]);
}

function ThreadNewChatBody(props: ThreadNewChatBodyProps) {
  const { project, coworker, coworkers, takeTaskRun, ...frame } = props;
  const { text } = useI18n();
  const chat = useProjectChatStart(project.id, coworker.id);
  const choice = useNewChatEngine(coworker.value, chat.shownId);
  const { start } = chat;
  useRunRequest(takeTaskRun, start.startWith, choice.engines.reason !== null);
  const { folder } = project.value;
  return (
    <NewChatView {...frame} coworker={coworker} choice={choice} chat={chat} project={project}>
      <p title={folder} className="flex max-w-full items-center gap-space-8 text-secondary">
        <Icon name="folder" size={16} className="shrink-0" />
        <span className="wrap-anywhere min-w-0">{folderBreadcrumb(folder)}</span>
      </p>
      {coworkers.length > 1 && (
        <div className="flex max-w-full items-center gap-space-8 text-secondary text-small">
          <span aria-hidden="true">{text("newChat.lead")}</span>
          <Select
            label={text("newChat.lead")}
            track="newChat.lead"
            value={coworker.id}
            onChange={(id) => {
              setDraftDestination(chat.draft.id, { coworker_id: id });
              navigate(newChatHash(project.id, id));
            }}
          >
            {coworkers.map(({ id, value }) => (
              <option key={id} value={id}>
                {value.name}
              </option>
            ))}
          </Select>
        </div>
      )}
    </NewChatView>
  );
}

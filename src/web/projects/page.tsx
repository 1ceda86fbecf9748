/*
 * Shows one project: ProjectScreen finds the record for the route, ProjectPage lays out header,
 * banner and tabs, and ProjectTabs switches between the panels. The route's tab is only the
 * starting point; after that the selection is local state and a click on a tab does not navigate.
 * ProjectTabs reads threads and memory once and shares them between the tab list and the panels.
 */
import { type ReactNode, useId, useState } from "react";
import { useConnectorsClient } from "../connectors/client";
import { ConnectorScopeSection } from "../connectors/scope-section";
import { AskToChangeButton } from "../coworkers/ask-to-change";
import { useI18n } from "../i18n/use-i18n";
import { ProjectLimitsSection } from "../limits/sections";
import { useProjectThreads } from "../needs-you/board";
import { newChatHash } from "../router/hashes";
import type { CurrentRoute } from "../router/router";
import { navigate } from "../router/router";
import { projectSecretsEnabled } from "../runtime/project-requests";
import { useTablesLoaded } from "../stores/loaded";
import { type RecordRow, useCoworkers, useProjects } from "../stores/records";
import { UnreadCount } from "../ui/badge";
import { TabList } from "../ui/tabs";
import { BelowTitleBar } from "../window/chrome";
import { PageNotFound } from "../window/not-found";
import { memoryTabShown, useProjectMemory } from "./memory/model";
import { ProjectMemoryTab } from "./memory/tab";
import { ProjectPageHeader } from "./page-header";
import { ReuseCoworkersBanner } from "./reuse";
import { ProjectSchedulesTab } from "./schedules-tab";
import { ProjectSecretsSection } from "./secrets-tab";
import { PROJECT_TABS, type ProjectTab, projectTabLabelKey, THREAD_FILTERS } from "./tabs";
import { ProjectTeammatesTab } from "./teammates-tab";
import { ProjectThreadsTab } from "./threads-tab";

interface ProjectScreenProps {
  readonly route: Extract<CurrentRoute, { readonly name: "project" }>;
}

export function ProjectScreen({ route: { projectId, tab } }: ProjectScreenProps) {
  // Archived projects are found too, so their pages can still be opened.
  const project = useProjects().find(({ id }) => id === projectId);
  const isLoaded = useTablesLoaded(["projects"]);
  // The key holds project and tab, so a route that changes either mounts the page afresh.
  // ProjectTabs depends on this, because it reads the tab only when it mounts: going from one
  // project's memory tab to another project would otherwise keep the old selection.
  if (project) return <ProjectPage key={`${projectId} ${tab}`} project={project} tab={tab} />;
  // A missing record means "not found" only once the table has loaded. Until then nothing is
  // drawn.
  return isLoaded && <PageNotFound />;
}

interface ProjectPageProps {
  readonly project: RecordRow<"projects">;
  /** What the page begins with. */
  readonly tab: ProjectScreenProps["route"]["tab"];
}

/** All that belongs to one project. */
export function ProjectPage({ project, tab }: ProjectPageProps) {
  const { id, value } = project;
  // A new thread needs at least one coworker and a project that is not archived. Otherwise
  // onNewThread stays undefined, which disables the button in the header.
  const canBegin = useCoworkers().length > 0 && !value.archived;
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-measure flex-col gap-space-24 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <ProjectPageHeader
          id={id}
          name={value.name}
          folder={value.folder}
          archived={value.archived ?? false}
          onNewThread={canBegin ? () => navigate(newChatHash(id, "")) : undefined}
        />
        <ReuseCoworkersBanner project={project} />
        <ProjectTabs project={project} tab={tab} />
      </div>
    </BelowTitleBar>
  );
}

function ProjectTabs({ project, tab }: Pick<ProjectPageProps, "project" | "tab">) {
  const { text } = useI18n();
  const { id, value } = project;
  // Read here and not in the memory tab, since it also decides whether that tab is listed.
  const memory = useProjectMemory(id);
  // One list feeds the unread count, the threads tab and the teammates tab, so they agree with one
  // another.
  const threads = useProjectThreads(id);
  const unread = threads.filter(THREAD_FILTERS.unread).length;
  // The route's tab counts only as the initial value, and threads is chosen where the route names
  // none.
  const [selected, setSelected] = useState<ProjectTab>(tab ?? "threads");
  // Ties the tab list to the panel it controls, through the same id on both.
  const panel = useId();
  const hasConnectors = useConnectorsClient() !== null;
  // Tabs left out of this record are always listed. The entries only filter the tab list and do
  // not touch the panels.
  const hidden: Readonly<Partial<Record<ProjectTab, boolean>>> = {
    memory: !memoryTabShown(memory.memory),
    secrets: !projectSecretsEnabled(),
    connectors: !hasConnectors,
  };
  // Functions and not elements, so that only the selected panel is built. The Record type makes
  // the compiler ask for a panel whenever ProjectTab gains a member. They are called directly and
  // not used as components, so they must not call hooks themselves.
  const panels: Readonly<Record<ProjectTab, () => ReactNode>> = {
    threads: () => (
      <>
        <p className="text-pretty text-secondary">{text("project.channel.intro")}</p>
        <ProjectThreadsTab threads={threads} />
      </>
    ),
    teammates: () => <ProjectTeammatesTab project={project} threads={threads} />,
    memory: () => (
      <>
        <p className="text-pretty text-secondary">{text("project.memory.intro")}</p>
        <ProjectMemoryTab projectId={id} state={memory} />
      </>
    ),
    // Each limit gets a button of its own, whose context carries the project, the limit's id and
    // its present text.
    limits: () => (
      <ProjectLimitsSection
        name={value.name}
        projectId={id}
        askToChange={({ id: limitId, value: { text: limit } }) => (
          <AskToChangeButton projectId={id} context={{ projectId: id, limitId, limit }} size="sm" />
        )}
      />
    ),
    schedules: () => <ProjectSchedulesTab projectId={id} />,
    secrets: () => <ProjectSecretsSection projectId={id} />,
    connectors: () => (
      <ConnectorScopeSection scope={{ kind: "project", id }} body={text("connectors.project.body")} />
    ),
  };
  return (
    <>
      <TabList
        label={value.name}
        controls={panel}
        selected={selected}
        onSelect={setSelected}
        tabs={PROJECT_TABS.filter((one) => !hidden[one]).map((one) => ({
          id: one,
          label: text(projectTabLabelKey(one)),
          track: projectTabLabelKey(one),
          end: one === "threads" && <UnreadCount value={unread} />,
        }))}
      />
      <div
        id={panel}
        role="tabpanel"
        aria-label={text(projectTabLabelKey(selected))}
        className="flex flex-col gap-space-20"
      >
        {panels[selected]()}
      </div>
    </>
  );
}

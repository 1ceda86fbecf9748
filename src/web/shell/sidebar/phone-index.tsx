import type { ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import type { CurrentRoute } from "../../router/router";
import { useDraftIds } from "../../stores/drafts";
import { useTablesLoaded } from "../../stores/loaded";
import { useStartupTraceEnd } from "../../telemetry/traces";
import { EmptyState } from "../../ui/empty-state";
import type { MascotPose } from "../../ui/mascot/poses";
import { BelowTitleBar } from "../../window/chrome";
import { SyncStatusLine } from "../sync-status";
import { UpdateBanner } from "../updates";
import { type SidebarDestinations, useSidebarModel } from "./destinations";
import { AccountRow, ActivityLink, ReportEntry } from "./entries";
import { CoworkerList, ProjectList } from "./groups";
import { NoProjectsLine, PinnedGroup } from "./lists";
import { RowMenus } from "./row-menus";
import { FilledDrafts } from "./row-state";

interface PhoneIndexProps {
  readonly index: "projects" | "direct" | "more";
  readonly route: CurrentRoute;
}

const HEADINGS = {
  projects: "sidebar.projectGroup",
  direct: "sidebar.personal",
  more: "sidebar.phone.more",
} as const satisfies Record<PhoneIndexProps["index"], MessageKey>;

/** One of the sidebar's lists as a page of its own. */
export function PhoneIndexPage({ index, route }: PhoneIndexProps) {
  const { text } = useI18n();
  return (
    <BelowTitleBar>
      <FilledDrafts value={useDraftIds()}>
        <RowMenus>
          <div className="mivo-sidebar-lists flex flex-col gap-space-12 p-space-12">
            <h1 className="sr-only">{text(HEADINGS[index])}</h1>
            {index === "more" ? <MoreIndex route={route} /> : <PhoneIndexList index={index} route={route} />}
          </div>
        </RowMenus>
      </FilledDrafts>
    </BelowTitleBar>
  );
}

const MoreIndex = ({ route }: Pick<PhoneIndexProps, "route">) => (
  <>
    <UpdateBanner />
    <div className="flex flex-col gap-space-2">
      <ActivityLink route={route} />
      <ReportEntry />
      <AccountRow route={route} />
    </div>
  </>
);

function PhoneIndexList({ index, route }: PhoneIndexProps) {
  const model = useSidebarModel();
  useStartupTraceEnd(index === "direct" && model.coworkers.length > 0);
  return (
    <>
      <SyncStatusLine />
      {index === "projects" ? <ProjectsIndex model={model} route={route} /> : <DirectIndex model={model} />}
    </>
  );
}

const NOWHERE = { currentChat: null, currentPage: null };

interface ListProps {
  readonly model: SidebarDestinations;
}

function ProjectsIndex({ model, route }: ListProps & Pick<PhoneIndexProps, "route">) {
  const isEmpty = useTablesLoaded(["projects"]) && model.projects.length === 0;
  if (isEmpty && model.pinned.length === 0)
    return <EmptyIndex pose="folder" words="sidebar.projects.empty" />;
  return (
    <>
      <PinnedGroup model={model} route={route} />
      {isEmpty ? <NoProjectsLine /> : <ProjectList projects={model.projects} {...NOWHERE} />}
    </>
  );
}

function DirectIndex({ model: { coworkers } }: ListProps): ReactNode {
  const hasLoaded = useTablesLoaded(["coworkers", "chats"]);
  if (coworkers.length > 0) return <CoworkerList coworkers={coworkers} {...NOWHERE} />;
  return hasLoaded && <EmptyIndex pose="waveBust" words="sidebar.direct.empty" />;
}

interface EmptyIndexProps {
  readonly pose: MascotPose;
  readonly words: "sidebar.projects.empty" | "sidebar.direct.empty";
}

function EmptyIndex({ pose, words }: EmptyIndexProps) {
  const { text } = useI18n();
  return (
    <div className="py-space-48">
      <EmptyState pose={pose} title={text(`${words}.title`)} body={text(`${words}.body`)} />
    </div>
  );
}

/*
 * Draws the page of one coworker: a header with actions and tabs above a panel with the chosen
 * tab's content. `CoworkerProfile` finds the record by its id, settles which tab is shown and
 * gives that same name to the header and the panel. Choosing a tab only navigates; the content
 * changes when the route comes back as the `tab` prop. When a trained task is open,
 * `TrainedTaskPage` is returned instead and receives this page as `otherwise`.
 */
import { isTrainingChat } from "@mivo/shared/records/chat";
import { type ReactNode, useId } from "react";
import { useRenameItem } from "../../actions/rename-record";
import { useTeachTask } from "../../actions/teach-chat";
import { useI18n } from "../../i18n/use-i18n";
import { usePublishMenuItem } from "../../marketplace/publish";
import { COWORKERS_HASH, coworkerRoute, personalNewHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { useCalmChats } from "../../stores/calm";
import { useTablesLoaded } from "../../stores/loaded";
import { type RecordRow, useCoworkers, useProjects, useTrainedTasks } from "../../stores/records";
import { useReconcileOnProfile } from "../../tasks/reconcile";
import { Avatar } from "../../ui/avatar";
import { Button } from "../../ui/button";
import { DropdownMenu } from "../../ui/menu";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { initialOf } from "../../ui/page-classes";
import { TabList } from "../../ui/tabs";
import { PageNotFound } from "../../window/not-found";
import { instructionsFile } from "../file-text";
import { LearnedList } from "../learned-views";
import { projectsOfCoworker } from "../roster-model";
import { AdvancedTab } from "./advanced-tab";
import { ChatsTab } from "./chats-tab";
import { PageColumn } from "./page-column";
import { ProfileTab } from "./profile-tab";
import { useRemoveCoworker } from "./remove";
import { TrainedTaskPage, TrainedTasksTab } from "./tasks-tab";

export interface ProfileProps {
  readonly coworker: RecordRow<"coworkers">;
  /** There is room for one column only. */
  readonly narrow: boolean;
}

/**
 * The tabs appear in this order. Each name is also a key of `content`, the end of a
 * `profile.tabs.` text key and an argument of `coworkerRoute`, so a new tab has to be known in all
 * these places.
 */
const TABS = ["profile", "tasks", "chats", "learned", "advanced"] as const;

interface CoworkerProfileProps {
  readonly coworkerId: string;
  readonly tab: string;
  /** The trained task that the person opened. */
  readonly task: string | null;
  readonly narrow: boolean;
}

/** All that a person can see and change of one coworker. */
export function CoworkerProfile({ coworkerId, tab, task, narrow }: CoworkerProfileProps) {
  const coworker = useCoworkers().find(({ id }) => id === coworkerId);
  const isLoaded = useTablesLoaded(["coworkers"]);
  // The panel carries this id and the tab list names it in `controls`, which ties the two
  // together.
  const panel = useId();
  // Stands above the return for a missing record because React needs the same hooks in the same
  // order on each render. It is therefore also called with an id that no record has.
  useReconcileOnProfile(coworkerId);
  // A missing record means "not found" only once the table is loaded. Before that `isLoaded` is
  // false and nothing is drawn, so the not-found page does not flash up while records are still
  // coming in.
  if (!coworker) return isLoaded && <PageNotFound />;
  const profile = { coworker, narrow };
  // `tab` may be any string, so it is looked up instead of cast: "chats" stays "chats", while an
  // unknown "foo" becomes "profile".
  const shown = TABS.find((each) => each === tab) ?? "profile";
  // All five elements are created, but React mounts just the one that `shown` picks. The `key` on
  // two of them makes React start afresh for another coworker, so state held for the former one is
  // not carried over.
  const content = {
    profile: <ProfileTab key={coworkerId} {...profile} />,
    tasks: <TrainedTasksTab {...profile} />,
    chats: <ChatsTab {...profile} />,
    learned: <LearnedList key={coworkerId} file={instructionsFile(coworkerId)} />,
    advanced: <AdvancedTab {...profile} />,
  } as const;
  const page = (
    <PageColumn>
      <CoworkerProfileHeader coworker={coworker} tab={shown} panel={panel} />
      <div id={panel} role="tabpanel" className="flex flex-col gap-space-28">
        {content[shown]}
      </div>
    </PageColumn>
  );
  // Null alone means that no task is open; an empty string would still lead to the task page.
  return task === null ? page : <TrainedTaskPage {...profile} taskId={task} otherwise={page} />;
}

interface CoworkerProfileHeaderProps extends Pick<ProfileProps, "coworker"> {
  readonly tab: (typeof TABS)[number];
  /** Id of what shows the tab's content. */
  readonly panel: string;
}

function CoworkerProfileHeader({ coworker, tab, panel }: CoworkerProfileHeaderProps) {
  const { text, formatList } = useI18n();
  const { id, value } = coworker;
  const { name } = value;
  // Chats and trained tasks both carry `coworker_id`, so this structural type lets one test serve
  // both.
  const isOwn = (row: { readonly value: { readonly coworker_id: string } }) => row.value.coworker_id === id;
  // Archived projects, training chats and the rows of other coworkers are dropped before
  // `projectsOfCoworker` sees them. For the chats, `flatMap` filters and unwraps in one pass: a
  // row that fails gives `[]`, one that passes gives its `value`.
  const projects = projectsOfCoworker(id, {
    projects: useProjects().filter((project) => !project.value.archived),
    chats: useCalmChats().flatMap((chat) => (isOwn(chat) && !isTrainingChat(chat.value) ? [chat.value] : [])),
    tasks: useTrainedTasks()
      .filter(isOwn)
      .map((task) => task.value),
  }).map((project) => project.name);
  // The button is disabled while `pending` is set, so another press does not call `teach` again.
  const { pending, teach } = useTeachTask(id, name);
  return (
    <>
      <Breadcrumbs
        phoneOnly
        ancestors={[{ href: COWORKERS_HASH, track: "coworkers.title", label: text("coworkers.title") }]}
        current={name}
      />
      <PageHeader
        title={name}
        avatar={<Avatar initial={initialOf(name)} size="card" />}
        meta={
          projects.length === 0
            ? text("profile.header.subtitleNoProject")
            : text("profile.header.subtitle", { projects: formatList(projects) })
        }
        actions={
          <Button
            variant="secondary"
            track="skills.teach.start"
            disabled={pending}
            onClick={teach}
            className="phone:order-last"
          >
            {text("skills.teach.start")}
          </Button>
        }
        more={
          <>
            <Button
              variant="primary"
              track="profile.header.newChat"
              onClick={() => navigate(personalNewHash(id))}
            >
              {text("profile.header.newChat")}
            </Button>
            <ProfileMenu coworker={coworker} />
          </>
        }
      >
        <TabList
          label={name}
          tabs={TABS.map((each) => ({
            id: each,
            label: text(`profile.tabs.${each}`),
            track: `profile.tabs.${each}` as const,
          }))}
          selected={tab}
          controls={panel}
          onSelect={(next) => navigate(coworkerRoute(id, next))}
        />
      </PageHeader>
    </>
  );
}

/**
 * The dialogs are siblings of the menu, not children, so they do not depend on the menu being
 * open.
 */
function ProfileMenu({ coworker }: Pick<ProfileProps, "coworker">) {
  const { menu, dialogs } = useProfileMenu(coworker);
  return (
    <>
      {menu}
      {dialogs}
    </>
  );
}

/** What can be done with the coworker itself. */
function useProfileMenu({ id, value: { name } }: ProfileProps["coworker"]): {
  readonly menu: ReactNode;
  readonly dialogs: ReactNode;
} {
  const { text } = useI18n();
  // Rename, publish and removal each bring menu entries and a dialog, and both have to be
  // rendered: choosing removal, for one, only calls `ask`, and the question appears in
  // `removal.dialog`.
  const rename = useRenameItem("coworkers", id, name);
  const publish = usePublishMenuItem({ kind: "coworker", id });
  const removal = useRemoveCoworker();
  return {
    menu: (
      <DropdownMenu
        track="profile.header.moreActions"
        label={text("profile.header.moreActions")}
        menuLabel={name}
        items={[rename.item, ...publish.items, ...removal.profileItems(id)]}
      />
    ),
    dialogs: (
      <>
        {rename.dialog}
        {publish.dialog}
        {removal.dialog}
      </>
    ),
  };
}

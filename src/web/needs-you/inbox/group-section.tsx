/*
 * Lays out the waiting groups as sections, each with a heading, a count and its rows. A menu entry
 * only passes the group and the chosen action to onSettle; the settling happens elsewhere. What a
 * row opens to is loaded lazily and handed down as a function. Most rows bring the time they came
 * up, but a proposal has its time looked up in the events of its session.
 */
import { type ComponentProps, Suspense, useId } from "react";
import type { ProposalGroup } from "../../coworkers/open-proposals";
import { useRoute } from "../../router/router";
import type { EventLog } from "../../stores/event-log";
import { useSessionEvents } from "../../stores/session-events";
import { beginsTurn } from "../../stores/turn-ends";
import { Avatar } from "../../ui/avatar";
import { lazyComponent, usePreload } from "../../ui/lazy-component";
import { DropdownMenu } from "../../ui/menu";
import { initialOf } from "../../ui/page-classes";
import { isApproval } from "../waiting";
import type { BulkTarget } from "./bulk-dialog";
import { type BulkAction, type InboxGroup, type InboxRow, rowsFor } from "./groups";
import { NeedsYouRow } from "./row";
import type { RowFrame } from "./row-content";
import { groupHeading, rowTitle } from "./titles";

/** What a row opens to is much more than the row. */
const RowContent = lazyComponent(async () => (await import("./row-content")).RowContent);

interface NeedsYouGroupsProps extends RowFrame {
  readonly groups: readonly InboxGroup[];
  /** The person wants to settle several things of a group together. */
  readonly onSettle: (target: BulkTarget) => void;
}

/** All that waits, each thread or chat with a menu for what can be settled together. */
export function NeedsYouGroups({ groups, ...props }: NeedsYouGroupsProps) {
  // Asks for the lazy content as soon as there is a group, before the person opens a row.
  usePreload(RowContent, groups.length > 0);
  return groups.map((group) => <GroupSection key={group.id} group={group} {...props} />);
}

interface GroupSectionProps extends Omit<NeedsYouGroupsProps, "groups"> {
  readonly group: InboxGroup;
}

function GroupSection({ group, i18n, moment, onSettle }: GroupSectionProps) {
  const { text } = i18n;
  const { agent, project, rows } = group;
  const headingId = useId();
  const count = text("needsYou.group.count", { count: rows.length });
  // A group without an agent holds the limits of a project, so the line under its heading says so
  // instead of naming the project, which is then left to groupHeading.
  const place = agent === null ? text("needsYou.group.removals") : project;
  // The count and the disabled state both come from rowsFor, the same filter the dialog starts
  // with, so the menu promises as many as the dialog lists. A group with two plain requests and a
  // question offers to approve 2 and has its dismiss entry disabled.
  const entry = (action: BulkAction, key: "needsYou.group.dismissMenu" | "needsYou.group.approveMenu") => {
    const { length } = rowsFor(group, action);
    return {
      label: text(key, { count: String(length) }),
      track: key,
      disabled: length === 0,
      onSelect: () => onSettle({ group, action }),
    };
  };
  const actions = [
    entry("dismiss_todos", "needsYou.group.dismissMenu"),
    entry("approve_requests", "needsYou.group.approveMenu"),
  ];
  // The menu is left out for limits because the rows of removals have no bulk action. Elsewhere it
  // stays visible but is disabled when neither entry has anything to settle. An empty place is
  // filtered out so that no separator stands alone before the count.
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-space-10">
      <div className="flex items-center gap-space-10">
        {agent !== null && <Avatar initial={initialOf(agent)} />}
        <div className="min-w-0 flex-1">
          <h2 id={headingId} title={groupHeading(group)} className="truncate font-semibold">
            {groupHeading(group)}
          </h2>
          <p className="truncate text-caption text-secondary">
            {[place, count].filter((part) => part !== "").join(" · ")}
          </p>
        </div>
        {agent !== null && (
          <DropdownMenu
            items={actions}
            track="needsYou.group.actions"
            label={text("needsYou.group.actions")}
            textTrigger
            disabled={actions.every(({ disabled }) => disabled)}
          />
        )}
      </div>
      <ul className="overflow-hidden rounded-lg border border-subtle bg-surface">
        {rows.map((row) => (
          <GroupRow key={row.key} row={row} lead={agent} i18n={i18n} moment={moment} />
        ))}
      </ul>
    </section>
  );
}

interface GroupRowProps extends RowFrame {
  readonly row: InboxRow;
  /** Whom the group is named after. */
  readonly lead: InboxGroup["agent"];
}

function GroupRow({ row, lead, ...frame }: GroupRowProps) {
  const { subject, kind, at, bulk } = row;
  const route = useRoute();
  // The heading names the lead, so a question or to-do from somebody else must say whose it is: in
  // a group led by Bob, a to-do of Ana's gets Ana as its asker, and one of Bob's gets null.
  const isInOwnWords = kind === "question" || kind === "todo";
  const asker = isInOwnWords && subject.agent !== lead ? subject.agent : null;
  const props = { kind, title: rowTitle(row, frame.i18n), asker, ...frame };
  // A function, so that the row decides when the content is created. The Suspense boundary keeps a
  // load that is still going on inside this row instead of suspending the page around it.
  const content = () => (
    <Suspense>
      <RowContent subject={subject} {...frame} />
    </Suspense>
  );
  // A proposal has null as its time. It gets a component of its own because finding the time takes
  // a hook, and hooks must not be called for some rows only.
  if (subject.type === "proposal")
    return (
      <ProposalRow {...props} group={subject.group}>
        {content}
      </ProposalRow>
    );
  // Marks only plain requests; a question or a folder confirmation has no bulk action and so gets
  // no badge.
  const badge =
    bulk?.action === "approve_requests"
      ? frame.i18n.text("needsYou.group.blocks", { agent: subject.agent })
      : null;
  // When the route names a session, each approval of that session is marked, which can be more
  // than one row.
  return (
    <NeedsYouRow
      {...props}
      at={at}
      badge={badge}
      isCalledFor={route.name === "needs-you" && isApproval(subject) && subject.sessionId === route.sessionId}
    >
      {content}
    </NeedsYouRow>
  );
}

interface ProposalRowProps extends Omit<ComponentProps<typeof NeedsYouRow>, "at" | "badge"> {
  readonly group: ProposalGroup;
}

/**
 * Turns count from 1, so turn 2 reads index 1 among the events that begin a turn. If the log has
 * fewer turns than that, the time is null.
 */
const ProposalRow = ({ group: { session_id, turn }, ...props }: ProposalRowProps) => (
  <NeedsYouRow {...props} at={timeOfTurn(useSessionEvents(session_id), turn)} badge={null} />
);

/** When the person wrote the message that a turn began with. */
const timeOfTurn = (events: EventLog, turn: number): number | null =>
  [...events].filter(beginsTurn)[turn - 1]?.at ?? null;

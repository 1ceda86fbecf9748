import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { SkeletonLine, StatusBadge, UnreadCount } from "../ui/badge";
import { IconButton } from "../ui/button";
import { EmptyState } from "../ui/empty-state";
import { Icon } from "../ui/icon";
import { IconTile } from "../ui/icon-tile";
import { ChatRow, SearchResultRow, SectionRowHeader, TableSection } from "../ui/rows";
import { TabList } from "../ui/tabs";
import { Section, Specimens } from "./specimens";

const STATES = [
  ["working", "status.working"],
  ["needs", "status.needsYou"],
  ["stopped", "status.stopped"],
  ["stalled", "status.notResponding"],
  ["neutral", "status.done"],
] as const;

const CHATS = [
  ["Plan the summer release and write the announcement for everyone who asked about it", "Mivo", 0],
  ["Weekly numbers", "Pimbo", 1],
  ["Move the photos of the last three years", "Ondessa", 3],
] as const;

export function RowSpecimens() {
  const { text, formatWhen } = useI18n();
  const now = new Date();
  const time = formatWhen(new Date(now.getTime() - 26 * 3_600_000), now);
  const rows = (compact: boolean) =>
    CHATS.map(([title, coworker, state], index) => {
      const [tone, label] = STATES[state];
      return (
        <ChatRow
          key={title}
          title={title}
          href="#rows"
          coworker={coworker}
          kind={index === 1 ? "scheduled" : "chat"}
          badge={index === 1 ? null : { label: text(label), tone }}
          time={time}
          compact={compact}
          actions={<IconButton icon="archive" label={text("status.archived")} track="status.archived" />}
        />
      );
    });
  return (
    <Section title="Rows">
      <Specimens name="Badges">
        {STATES.map(([tone, label]) => (
          <StatusBadge key={tone} tone={tone} label={text(label)} />
        ))}
        <StatusBadge tone="neutral" label={text("status.archived")} dot={false} />
        <StatusBadge tone="working" label={text("status.working")} pending={text("activity.title")} />
        <UnreadCount value={3} />
        <UnreadCount value={128} />
        <UnreadCount value={0} />
        <IconTile icon="folder" />
        <SkeletonLine label={text("chat.capacity.loading")} />
      </Specimens>
      <Tabs />
      <TableSection label={text("activity.table.label")}>
        <SectionRowHeader label="Mivo Desktop" />
        {rows(false)}
      </TableSection>
      <div className="grid grid-cols-2 items-start gap-space-24 phone:grid-cols-1">
        <TableSection label={text("activity.table.label")}>{rows(true)}</TableSection>
        <TableSection label={text("activity.search.placeholder")} messages>
          {CHATS.map(([title, coworker]) => (
            <SearchResultRow
              key={title}
              href="#rows"
              title={title}
              time={time}
              snippet={
                <>
                  … the <mark className="bg-accent-highlight text-primary">plan</mark> is ready, and everybody
                  who has to know of it has been told.
                </>
              }
              meta={`${coworker} · Mivo Desktop`}
            />
          ))}
        </TableSection>
      </div>
      <EmptyStates />
    </Section>
  );
}

const TABS = [
  ["chats", "activity.scope.chats"],
  ["archived", "activity.scope.archived"],
  ["language", "settings.language.title"],
  ["notifications", "settings.notifications.title"],
  ["preferences", "settings.preferences.title"],
  ["web", "settings.web.title"],
  ["report", "settings.report.title"],
] as const;

function Tabs() {
  const { text } = useI18n();
  const [selected, setSelected] = useState<string>("archived");
  return (
    <div className="max-w-measure-narrow">
      <TabList
        label={text("activity.scope.label")}
        controls="rows"
        selected={selected}
        onSelect={setSelected}
        tabs={TABS.map(([id, key]) => ({
          id,
          label: text(key),
          track: key,
          end: id === "chats" && <UnreadCount value={2} />,
        }))}
      />
    </div>
  );
}

function EmptyStates() {
  const { text } = useI18n();
  const [isEmpty, setEmpty] = useState(false);
  const checking = { title: text("newProject.suggestions.loading") };
  const nothing = { title: text("newProject.suggestions.noMatches"), body: text("newProject.browser.empty") };
  return (
    <div className="grid grid-cols-2 items-center gap-x-space-24 gap-y-space-48 phone:grid-cols-1">
      <EmptyState
        pose="sleeping"
        title={text("needsYou.empty.title")}
        body={text("needsYou.empty.body")}
        action={{ label: text("sidebar.newChat"), track: "sidebar.newChat", onClick: () => {} }}
      />
      <EmptyState
        tone="dashed"
        pose="folder"
        title={text("newProject.title")}
        body={text("newProject.body")}
        action={{
          label: text("newProject.choose"),
          track: "newProject.choose",
          variant: "secondary",
          onClick: () => {},
        }}
      />
      <EmptyState
        tone="clear"
        icon={<Icon name="check" size={28} />}
        title={text("activity.chats.empty")}
        body={text("activity.archived.empty")}
      />
      <EmptyState
        icon={<Icon name="search" size={28} />}
        {...(isEmpty ? nothing : checking)}
        reserveSpaceFor={isEmpty ? checking : nothing}
        action={{
          label: text("newProject.suggestions.filter"),
          track: "newProject.suggestions.filter",
          variant: "secondary",
          onClick: () => setEmpty(!isEmpty),
        }}
      />
    </div>
  );
}

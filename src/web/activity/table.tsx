// biome-ignore-all lint/a11y/useSemanticElements: the rows change their layout with the room they have, which no table does.
// biome-ignore-all lint/a11y/useFocusableInteractive: a row is nothing to press; what it holds is.
import { memo, type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { useChatArchive } from "../actions/chat-archive";
import { useDeleteChatItem } from "../actions/chat-delete";
import { useStableCallback } from "../hooks/stable-callback";
import { useI18n } from "../i18n/use-i18n";
import { Button, IconButton } from "../ui/button";
import { focusElement, ringRegionByKeyboard } from "../ui/focus";
import { NearRows } from "../ui/near-rows";
import { useReadOnly } from "../ui/read-only";
import { ChatRow, SectionRowHeader, TableSection } from "../ui/rows";
import { archiveGuarded } from "./history";
import { useKeptTop } from "./kept-choice";
import type { ActivityChatLine, ActivityTableModel } from "./model";

interface ActivityTableProps {
  readonly model: Pick<ActivityTableModel, "lines" | "unarchive">;
  readonly phone: boolean;
  /** There is no room for columns. */
  readonly narrow: boolean;
  /** Sample data, with which nothing can be done. */
  readonly isPreview: boolean;
  readonly now: Date;
  readonly region: RefObject<HTMLElement | null>;
  /** Stands where no chat is left. */
  readonly empty: ReactNode;
}

/** As wide in every row, so that the columns stand below each other. */
const actionsClass = (unarchive: boolean) => (unarchive ? "w-[calc(2*var(--spacing-control-sm))]" : "");

const COLUMNS = ["chat", "agent", "state", "lastActivity"] as const;

export function ActivityTable(props: ActivityTableProps) {
  const { model, phone, narrow, isPreview, now, region, empty } = props;
  const { text, formatWhen } = useI18n();
  const { unarchive } = model;
  const buttons = useRef(new Map<string, HTMLButtonElement>());
  /** The chat that the person last did something with, and where it stood. */
  const used = useRef<{ readonly id: string; readonly place: number } | null>(null);
  const { archive, restore, requests, dialog } = useChatArchive({
    beforeHide: () => {},
    focusReturned: (chatId) => focusElement(buttons.current.get(chatId)),
  });
  const deletion = useDeleteChatItem();

  const isLeaving = (id: string) => {
    const request = requests.get(id);
    return request?.hidden === true && (request.action === "restore") === unarchive;
  };
  const lines = model.lines
    .filter(({ kind, id }) => kind === "group" || !isLeaving(id))
    .filter(({ kind }, index, left) => kind === "chat" || left[index + 1]?.kind === "chat");

  const chatIds = lines.flatMap(({ kind, id }) => (kind === "chat" ? [id] : []));

  // The pressed button goes with its chat: the keyboard then goes on with the next one.
  useLayoutEffect(() => {
    const left = used.current;
    if (!left || chatIds.includes(left.id)) return;
    used.current = null;
    if (document.activeElement !== document.body) return;
    const next = chatIds[left.place] ?? chatIds.at(-1);
    focusElement((next !== undefined && buttons.current.get(next)) || region.current);
  });

  const act = useStableCallback((id: string) => {
    used.current = { id, place: chatIds.indexOf(id) };
    if (unarchive) restore(id);
    else archive(id, (chatId) => !archiveGuarded(chatId));
  });
  const keepButton = useStableCallback((id: string, button: HTMLButtonElement | null) => {
    if (button) buttons.current.set(id, button);
    else buttons.current.delete(id);
  });
  const remove = useStableCallback((id: string) => {
    used.current = { id, place: chatIds.indexOf(id) };
    for (const entry of deletion.items(id)) entry.onSelect?.();
  });

  return (
    <>
      {(lines.length > 0 || !narrow) && (
        <TableSection label={text("activity.table.label")}>
          {!narrow && (
            <div
              role="row"
              className="mivo-session min-h-sidebar-row! px-space-14 text-caption text-secondary"
            >
              {COLUMNS.map((column) => (
                <div
                  key={column}
                  role="columnheader"
                  className={`truncate ${column === "lastActivity" ? "text-right" : ""}`}
                >
                  {(column !== "lastActivity" || !unarchive) && text(`activity.column.${column}`)}
                </div>
              ))}
              <div
                role="columnheader"
                aria-label={text("chat.menu.label")}
                className={actionsClass(unarchive)}
              />
            </div>
          )}
          <NearRows
            lines={lines}
            list={null}
            draw={(line) =>
              line.kind === "group" ? (
                <SectionRowHeader key={`group ${line.id}`} label={line.label} />
              ) : (
                <ActivityChatRow
                  key={line.id}
                  line={line}
                  time={unarchive && !phone ? null : formatWhen(new Date(line.at), now)}
                  phone={phone}
                  narrow={narrow}
                  unarchive={unarchive}
                  disabled={isPreview}
                  onAct={act}
                  onRemove={unarchive && !phone && deletion.items(line.id).length > 0 ? remove : null}
                  keepButton={keepButton}
                />
              )
            }
          />
        </TableSection>
      )}
      {lines.length === 0 && empty}
      {dialog}
      {deletion.dialog}
    </>
  );
}

interface ActivityChatRowProps {
  readonly line: ActivityChatLine;
  readonly time: string | null;
  readonly phone: boolean;
  readonly narrow: boolean;
  readonly unarchive: boolean;
  readonly disabled: boolean;
  readonly onAct: (id: string) => void;
  readonly onRemove: ((id: string) => void) | null;
  readonly keepButton: (id: string, button: HTMLButtonElement | null) => void;
}

const ActivityChatRow = memo(function ActivityChatRow(props: ActivityChatRowProps) {
  const { line, time, phone, narrow, unarchive, disabled, onAct, onRemove, keepButton } = props;
  const { text } = useI18n();
  const { id, badge, scheduled } = line;
  const key = unarchive ? "common.unarchive" : "chat.menu.archive";
  return (
    <ChatRow
      title={line.title}
      href={line.href}
      coworker={line.coworker}
      kind={scheduled ? "scheduled" : "chat"}
      badge={badge && !(phone && unarchive) ? { label: text(badge.key), tone: badge.tone } : null}
      time={time}
      compact={narrow}
      actions={
        <div className={narrow ? "flex" : `flex justify-end ${actionsClass(unarchive)}`}>
          <IconButton
            icon={unarchive ? "rotate-ccw" : "archive"}
            label={text(key)}
            track={key}
            disabled={disabled}
            ref={(button) => keepButton(id, button)}
            onClick={() => onAct(id)}
          />
          {onRemove && (
            <IconButton
              icon="trash"
              label={text("chat.menu.delete")}
              track="chat.menu.delete"
              onClick={() => onRemove(id)}
            />
          )}
        </div>
      }
    />
  );
});

interface ActivityTableFrameProps {
  readonly region: RefObject<HTMLElement | null>;
  /** With what is looked for, the list starts at its top. */
  readonly filterKey: string;
  readonly children: ReactNode;
}

export function ActivityTableFrame({ region, filterKey, children }: ActivityTableFrameProps) {
  const { text } = useI18n();
  const shownKey = useRef(filterKey);
  useLayoutEffect(() => {
    if (shownKey.current === filterKey) return;
    shownKey.current = filterKey;
    region.current?.scrollTo({ top: 0, behavior: "instant" });
  }, [region, filterKey]);
  useKeptTop(region);
  return (
    <section
      ref={region}
      aria-label={text("activity.table.label")}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll what has focus.
      tabIndex={0}
      onFocus={ringRegionByKeyboard}
      className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable_both-edges] focus-visible:-outline-offset-2"
    >
      {children}
    </section>
  );
}

interface ActivityLoadMoreProps {
  readonly region: RefObject<HTMLElement | null>;
  readonly loading: boolean;
  /** What would be loaded: each page comes by itself once, when the person gets near the end of the list. */
  readonly loadKey: string;
  readonly connected: boolean;
  readonly onLoad: () => void;
}

export function ActivityLoadMore({ region, loading, loadKey, connected, onLoad }: ActivityLoadMoreProps) {
  const { text } = useI18n();
  const button = useRef<HTMLButtonElement>(null);
  const loaded = useRef<string | null>(null);
  const isReadOnly = useReadOnly();
  const load = useStableCallback(onLoad);
  const isWatching = connected && !loading && !isReadOnly;

  useEffect(() => {
    const target = button.current;
    if (!isWatching || !target || loaded.current === loadKey || typeof IntersectionObserver === "undefined")
      return;
    const margin = getComputedStyle(document.documentElement).getPropertyValue("--spacing-space-48").trim();
    const observer = new IntersectionObserver(
      (entries) => {
        if (loaded.current === loadKey || !entries.some(({ isIntersecting }) => isIntersecting)) return;
        loaded.current = loadKey;
        load();
      },
      { root: region.current, rootMargin: `0px 0px ${margin || "0px"} 0px` },
    );
    observer.observe(target);
    return () => observer.disconnect();
  }, [region, isWatching, loadKey, load]);

  useLayoutEffect(() => {
    const target = button.current;
    const list = region.current;
    return () => {
      if (target && target === document.activeElement) list?.focus({ preventScroll: true });
    };
  }, [region]);

  return (
    <div className="flex justify-center">
      <Button
        variant="secondary"
        track="activity.loadMore"
        ref={button}
        busy={loading}
        keepFocusWhileBusy
        onClick={load}
      >
        {text("activity.loadMore")}
      </Button>
    </div>
  );
}

import { useCallback, useEffect, useMemo, useSyncExternalStore } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { StatusBadge } from "../../ui/badge";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { useErrorToast } from "../../ui/toasts";
import type { ChatViewsController } from "./controller";
import { TooLargeOpenLink } from "./documents/too-large";
import { isTableEntry } from "./link";
import { isFailedPhase } from "./messages";
import { useViewsPanel, type ViewSource, type ViewsPanel } from "./panel/context";
import { type ViewReference, viewKey } from "./reference";
import type { ViewState } from "./slots";

interface ViewCardGroupProps {
  readonly references: readonly ViewReference[];
  readonly controller: ChatViewsController;
}

/** The cards of the files that a message links one after the other. */
export function ViewCardGroup({ references, controller }: ViewCardGroupProps) {
  const { text } = useI18n();
  const panel = useViewsPanel();
  const scope = panel?.scope;
  const views = useMemo(
    () =>
      references.map((reference) => ({
        ...reference,
        ...(scope !== undefined && { chat: scope }),
      })),
    [references, scope],
  );
  if (!panel) return null;
  const isLinkedAgain = (view: ViewReference) =>
    panel.known.filter(({ key }) => key === viewKey(view)).length > 1;
  const groups = joinCards(views, isLinkedAgain);
  return (
    <div data-block className="flex flex-col items-start gap-space-8">
      {groups.map((group) => {
        const cards = group.map((view) => (
          <ViewCard
            key={view.occurrence}
            reference={view}
            controller={controller}
            panel={panel}
            grouped={group.length > 1}
          />
        ));
        if (group.length === 1) return cards;
        const label = text("chat.views.groupCount", { count: group.length });
        return (
          // biome-ignore lint/a11y/useSemanticElements: these are no fields of a form.
          <div
            key={group[0]?.occurrence}
            role="group"
            aria-label={label}
            className="w-full max-w-bubble overflow-hidden rounded-lg border border-subtle bg-surface"
          >
            <p className="px-space-12 pt-space-10 pb-space-4 font-semibold text-caption text-secondary">
              {label}
            </p>
            {cards}
          </div>
        );
      })}
    </div>
  );
}

/** A file that the chat links elsewhere too has a card of its own; the others stand together. */
function joinCards<View>(
  views: readonly View[],
  standsAlone: (view: View) => boolean,
): readonly (readonly View[])[] {
  const groups: View[][] = [];
  let open: View[] | null = null;
  for (const view of views) {
    const isAlone = standsAlone(view);
    if (!isAlone && open) open.push(view);
    else {
      const group = [view];
      groups.push(group);
      open = isAlone ? null : group;
    }
  }
  return groups;
}

interface ViewCardProps {
  readonly reference: ViewReference;
  readonly controller: ChatViewsController;
  readonly panel: ViewsPanel;
  readonly grouped: boolean;
}

/** Whether the same file is linked again later on. */
const isSuperseded = (
  latest: ViewSource | undefined,
  { sessionId, seq, occurrence }: ViewReference,
): boolean =>
  latest !== undefined &&
  (latest.sessionId !== sessionId || latest.seq !== seq || latest.reference.occurrence > occurrence);

/** Stands in a message for a file that can be shown beside the chat. */
function ViewCard({ reference, controller, panel, grouped }: ViewCardProps) {
  const { text } = useI18n();
  const key = viewKey(reference);
  const subscribe = useCallback(
    (listener: () => void) => controller.watch(reference, listener).release,
    [controller, reference],
  );
  const state = useSyncExternalStore(subscribe, () => controller.snapshot(reference));
  const { markUpdated } = panel;
  const updatedAt = state.updated ? state.revision : 0;
  useEffect(() => markUpdated(key, updatedAt), [markUpdated, key, updatedAt]);

  const { title, entry } = reference;
  const isFailed = isFailedPhase(state.phase);
  const status = text(statusKey(state));
  const open = () => {
    panel.show({ key, title });
    if (isFailed) controller.activate(reference);
  };
  // An outage is told of once, by the window, and an open view tells of its own failure.
  const isUnseen = grouped && isFailed && state.phase !== "offline" && panel.state.selected !== key;
  useErrorToast(
    isUnseen,
    { key: "chat.views.fileFailed", values: { title, file: key } },
    { retry: () => controller.activate(reference) },
  );
  if (
    isSuperseded(
      panel.known.findLast((source) => source.key === key),
      reference,
    )
  )
    return (
      <BaseButton
        track="chat.views.open"
        availableReadOnly
        title={entry}
        onClick={open}
        className={`${LINK_BUTTON_CLASSES} max-w-full truncate text-start`}
      >
        {title}
      </BaseButton>
    );
  if (grouped)
    return (
      <BaseButton
        track="chat.views.open"
        availableReadOnly
        title={entry}
        onClick={open}
        className="flex w-full items-center gap-space-10 border-subtle px-space-12 py-space-10 text-start transition-colors duration-(--duration-fast) not-first:border-t enabled:hover:bg-raised"
      >
        <span className={`shrink-0 ${isFailed ? "text-danger" : "text-secondary"}`}>
          <Icon name={isTableEntry(entry) ? "rows" : "file"} />
        </span>
        {/* Where there is little room, each has a line of its own. */}
        <span className="flex min-w-0 grow flex-wrap items-center justify-between gap-x-space-10">
          <span className="max-w-full truncate font-semibold text-small">{title}</span>
          <span role="status" className="max-w-full truncate text-caption text-secondary">
            {status}
          </span>
        </span>
        <Icon name="panel-right-open" className="shrink-0 text-secondary" />
      </BaseButton>
    );
  const tile = isFailed ? "bg-danger-soft text-danger" : "bg-raised text-secondary";
  const isTooMuch = state.phase === "too_complex" || state.phase === "too_large";
  return (
    <article
      data-view-card
      aria-label={title}
      className="flex w-full max-w-bubble flex-wrap items-center gap-space-12 rounded-lg border border-subtle bg-surface p-space-12"
    >
      <span className={`flex size-tile shrink-0 items-center justify-center rounded-sm ${tile}`}>
        <Icon name="monitor" />
      </span>
      <span className="flex min-w-0 flex-1 basis-[160px] flex-col items-start gap-space-2">
        <span title={entry} className="max-w-full truncate font-semibold">
          {title}
        </span>
        {state.updated && !isFailed ? (
          <StatusBadge tone="neutral" dot={false} label={status} />
        ) : (
          <span role="status" className="text-caption text-secondary">
            {status}
          </span>
        )}
      </span>
      {isTooMuch && !entry.endsWith(".html") && <TooLargeOpenLink reference={reference} />}
      <Button
        variant="secondary"
        size="sm"
        track="chat.views.open"
        availableReadOnly
        trailingIcon="panel-right-open"
        onClick={open}
      >
        {text(isFailed ? "chat.views.retry" : "chat.views.open")}
      </Button>
    </article>
  );
}

function statusKey({ phase, updated, seen }: ViewState) {
  if (updated) return "chat.views.updated";
  if (phase === "too_large") return "chat.views.tooLarge.title";
  if (phase === "loading") return "chat.views.loading.title";
  if (isFailedPhase(phase)) return "chat.views.error.title";
  return seen ? "chat.views.expanded" : "chat.views.ready";
}

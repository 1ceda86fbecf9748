import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useMacTitleInset } from "../../device/window-state";
import { useI18n } from "../../i18n/use-i18n";
import { type CurrentRoute, subscribeRoute } from "../../router/router";
import { findChat } from "../../stores/records";
import { BaseButton, IconButton } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { pressedKey } from "../../ui/keys";
import { MascotMark } from "../../ui/mascot/pictures";
import { initialOf } from "../../ui/page-classes";
import { PortalSlot } from "../notice-slot";
import { UpdateBanner } from "../updates";
import { type SidebarProject, useSidebarModel } from "./destinations";
import { AccountRow, NeedsYouEntry, NewChatEntry, ReportEntry, SectionLinks } from "./entries";
import { NewThreadAction, ProjectName, ProjectRows } from "./groups";
import { currentChatOf } from "./lists";
import type { SidebarLookProps } from "./panel";
import { NeedsCount } from "./rows";

interface SidebarRailProps extends SidebarLookProps {
  /** The whole sidebar lies over the page. */
  readonly inert: boolean;
}

export function SidebarRail({ route, platform, onToggle, toggle, inert }: SidebarRailProps) {
  const { text } = useI18n();
  const hasMacButtons = useMacTitleInset(platform);
  return (
    <nav
      aria-label={text("sidebar.phone.label")}
      inert={inert}
      className={`mivo-drag flex h-full shrink-0 flex-col items-center gap-space-4 border-subtle border-r bg-sidebar py-space-16 ${hasMacButtons ? "w-[calc(2*var(--spacing-space-20)+var(--spacing-space-52))] pt-header" : "w-rail"}`}
    >
      <MascotMark size="md" />
      <IconButton
        icon="panel-left-open"
        label={text("sidebar.expand")}
        track="sidebar.expand"
        availableReadOnly
        ref={toggle}
        onClick={onToggle}
        className="my-space-4"
      />
      <NewChatEntry route={route} tile />
      <NeedsYouEntry route={route} tile />
      <PortalSlot rail />
      <RailProjectTiles route={route} />
      <UpdateBanner rail />
      <ReportEntry tile />
      <SectionLinks route={route} tile />
      <AccountRow route={route} tile />
    </nav>
  );
}

/** The project's page, a new thread or one of its chats shows. */
const isActive = ({ id }: SidebarProject, route: CurrentRoute): boolean => {
  if (route.name === "project" || route.name === "new") return route.projectId === id;
  return route.name === "chat" && findChat(route.sessionId)?.value.project_id === id;
};

function RailProjectTiles({ route }: Pick<SidebarLookProps, "route">) {
  const { text } = useI18n();
  const { projects } = useSidebarModel();
  const [openId, setOpenId] = useState<string | null>(null);
  const tiles = useRef<HTMLDivElement>(null);
  const open = projects.find(({ id }) => id === openId);
  const tileOf = (id: string) => tiles.current?.querySelector<HTMLElement>(`[data-tile="${CSS.escape(id)}"]`);
  return (
    <div
      ref={tiles}
      // A very low window has no room for even one.
      className="mivo-no-drag flex min-h-0 w-full flex-1 flex-col items-center gap-space-4 overflow-y-auto py-space-4 [scrollbar-width:none] [@media(max-height:450px)]:invisible"
    >
      {projects.map((project) => {
        const { id, name, needsYou } = project;
        const isOpen = id === openId;
        return (
          <BaseButton
            key={id}
            track="sidebar.rail.project"
            label={text("sidebar.rail.project", { project: name, count: needsYou })}
            title={name}
            expanded={isOpen}
            availableReadOnly
            onClick={() => setOpenId(isOpen ? null : id)}
            className={`relative flex size-rail-tile shrink-0 items-center justify-center rounded-md ${isOpen || isActive(project, route) ? "bg-raised text-primary" : "text-secondary hover:bg-raised hover:text-primary"}`}
          >
            <span
              data-tile={id}
              className="flex size-avatar-md items-center justify-center rounded-md border border-strong font-semibold text-caption"
            >
              {initialOf(name)}
            </span>
            <span aria-hidden="true" className="absolute top-0 right-0">
              <NeedsCount value={needsYou} />
            </span>
          </BaseButton>
        );
      })}
      {open && (
        <ProjectPopover
          key={open.id}
          project={open}
          route={route}
          tile={() => tileOf(open.id)?.closest("button") ?? null}
          onClose={() => setOpenId(null)}
        />
      )}
    </div>
  );
}

interface ProjectPopoverProps {
  readonly project: SidebarProject;
  readonly route: CurrentRoute;
  readonly tile: () => HTMLElement | null;
  readonly onClose: () => void;
}

const GAP = 4;
const EDGE = 8;

/** What the expanded sidebar lists of the project, beside its tile. */
function ProjectPopover({ project, route, tile, onClose }: ProjectPopoverProps) {
  const popover = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  const tileNow = useEffectEvent(tile);
  useLayoutEffect(() => {
    const edges = tileNow()?.getBoundingClientRect();
    const element = popover.current;
    if (!edges || !element) return;
    element.showPopover();
    element.style.left = `${edges.right + GAP}px`;
    element.style.top = `${edges.top}px`;
    element.style.maxHeight = `${window.innerHeight - edges.top - EDGE}px`;
  }, []);
  useEffect(() => {
    const listening = new AbortController();
    const isInside = (path: readonly EventTarget[]) =>
      [popover.current, tileNow()].some((element) => element && path.includes(element));
    document.addEventListener("mousedown", (event) => isInside(event.composedPath()) || close(), {
      signal: listening.signal,
    });
    // The focus may still be on the tile, or anywhere else.
    const closeByKey = (event: KeyboardEvent) => {
      if (pressedKey(event) !== "Escape" || event.defaultPrevented) return;
      event.preventDefault();
      close();
      tileNow()?.focus();
    };
    document.addEventListener("keydown", closeByKey, { signal: listening.signal });
    const stop = subscribeRoute(() => close());
    return () => {
      listening.abort();
      stop();
    };
  }, []);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set is for forms.
    // biome-ignore lint/a11y/useKeyWithClickEvents: the links hear the keys.
    <div
      ref={popover}
      role="group"
      popover="manual"
      aria-label={project.name}
      onClick={({ target }) => target instanceof Element && target.closest("a") && onClose()}
      className="mivo-menu mivo-sidebar-lists fixed inset-auto z-(--z-menu) w-sidebar overflow-y-auto rounded-lg border border-strong bg-overlay p-space-6 text-primary shadow-overlay"
    >
      <div className="group flex h-tile items-center gap-space-8 pr-space-8 pl-space-10 text-small">
        <span className="flex w-avatar-sm shrink-0 justify-center text-secondary">
          <Icon name="folder" size={15} />
        </span>
        <ProjectName project={project} current={route.name === "project" && route.projectId === project.id} />
        <NewThreadAction project={project} compact />
      </div>
      <ProjectRows project={project} currentChat={currentChatOf(route)} />
    </div>
  );
}

import { useMemo } from "react";
import { chatHash } from "../../router/hashes";
import type { CurrentRoute } from "../../router/router";
import { shownChatTitle } from "../../stores/chat-title";
import type { ChatViewRow } from "../../stores/chats-view";
import { memoizeByObject } from "../../stores/memo";
import { useChatsView, useCoworkers, useProjects, useThreads } from "../../stores/records";
import { type StatusDescriptor, sessionStatusDescriptor } from "../../stores/session-status";
import { useStatusesOf } from "../../stores/sessions";
import { sidebarTargetForRoute } from "../../window/menu-commands";

export interface SidebarChat {
  readonly id: string;
  readonly title: string;
  readonly href: string;
  readonly sessionId: string;
  readonly threadId: string | null;
  /** Those of the thread's other teammates. */
  readonly others: readonly SidebarChat[];
}

export interface SidebarCoworker {
  readonly id: string;
  readonly name: string;
  readonly chats: readonly SidebarChat[];
}

export interface SidebarProject {
  readonly id: string;
  readonly name: string;
  readonly folder: string;
  readonly chats: readonly SidebarChat[];
}

export interface SidebarModel {
  readonly coworkers: readonly SidebarCoworker[];
  /** The new-chat screen that fits where the person is. */
  readonly newChat: string | null;
}

interface Coworker {
  readonly id: string;
  readonly value: { readonly name: string };
}

/** The same object for as long as the chat's row is the same, so that only the rows of changed chats are drawn again. */
const sidebarChat = memoizeByObject(
  ({ id, value }: ChatViewRow): SidebarChat => ({
    id,
    title: shownChatTitle(value.title),
    href: chatHash(id),
    sessionId: value.active_session_id,
    threadId: value.thread_id,
    others: [],
  }),
);

/** The chats that are not put away, by whom or where they are with, the newest first. */
function chatsByPlace(
  chats: readonly ChatViewRow[],
  placeOf: (chat: ChatViewRow["value"]) => string | null,
): (id: string) => readonly SidebarChat[] {
  const byPlace = new Map<string | null, ChatViewRow[]>();
  for (const chat of chats) {
    if (chat.value.archived) continue;
    const place = placeOf(chat.value);
    const known = byPlace.get(place);
    if (known) known.push(chat);
    else byPlace.set(place, [chat]);
  }
  return (id) =>
    (byPlace.get(id) ?? []).toSorted((a, b) => (b.created_at ?? 0) - (a.created_at ?? 0)).map(sidebarChat);
}

const byName = (a: { readonly name: string }, b: { readonly name: string }) => a.name.localeCompare(b.name);

/** Coworkers by name, each with its chats outside projects. */
function coworkersWithChats(
  coworkers: readonly Coworker[],
  chats: readonly ChatViewRow[],
): readonly SidebarCoworker[] {
  const chatsWith = chatsByPlace(chats, (chat) => (chat.project_id === null ? chat.coworker_id : null));
  return coworkers.map(({ id, value: { name } }) => ({ id, name, chats: chatsWith(id) })).toSorted(byName);
}

/** The projects that are not put away, by name, with the chats in them. A thread is listed once, as its lead's chat. */
export function useSidebarProjects(): readonly SidebarProject[] {
  const projects = useProjects();
  const chats = useChatsView();
  const threads = useThreads();
  return useMemo(() => {
    const leads = new Map(threads.map(({ id, value }) => [id, value.lead_coworker_id]));
    const isListed = ({ thread_id, coworker_id }: ChatViewRow["value"]) =>
      thread_id === null || (leads.get(thread_id) ?? coworker_id) === coworker_id;
    const chatsIn = chatsByPlace(chats, (chat) => (isListed(chat) ? chat.project_id : null));
    const othersIn = chatsByPlace(chats, (chat) => (isListed(chat) ? null : chat.thread_id));
    const withOthers = (chat: SidebarChat): SidebarChat => {
      const others = chat.threadId === null ? [] : othersIn(chat.threadId);
      return others.length === 0 ? chat : { ...chat, others };
    };
    return projects
      .filter(({ value }) => !value.archived)
      .map(({ id, value: { name, folder } }) => ({ id, name, folder, chats: chatsIn(id).map(withOthers) }))
      .toSorted(byName);
  }, [projects, chats, threads]);
}

export function useSidebarModel(route: CurrentRoute): SidebarModel {
  const coworkers = useCoworkers();
  const chats = useChatsView();
  const projects = useSidebarProjects();
  const listed = useMemo(() => coworkersWithChats(coworkers, chats), [coworkers, chats]);
  const newChat = useMemo(
    () =>
      sidebarTargetForRoute(
        route,
        projects,
        // Whoever works with the person does so in every project.
        listed.map(({ id }) => ({ id, projectIds: projects.map((project) => project.id) })),
        chats.map(({ id, value: { project_id: projectId, coworker_id: coworkerId, archived } }) => ({
          id,
          projectId,
          coworkerId,
          archived,
        })),
      ),
    [route, projects, listed, chats],
  );
  return useMemo(() => ({ coworkers: listed, newChat }), [listed, newChat]);
}

/** What concerns the person most comes first. */
const TONES: readonly StatusDescriptor["tone"][] = ["needs", "stalled", "working", "stopped"];

/** What the chat's row says of its sessions, where that is worth a glance; null else. */
export function useRowStatus(sessionIds: readonly string[]): StatusDescriptor | null {
  const descriptors = useStatusesOf(sessionIds).flatMap((status) => {
    if (!status) return [];
    const needsPerson = Boolean(status.pending_permission ?? status.pending_question);
    return [sessionStatusDescriptor(status.state, needsPerson, false, false)];
  });
  const tone = TONES.find((each) => descriptors.some((descriptor) => descriptor.tone === each));
  return descriptors.find((descriptor) => descriptor.tone === tone) ?? null;
}

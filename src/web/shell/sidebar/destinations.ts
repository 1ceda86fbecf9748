import { useMemo } from "react";
import { chatHash } from "../../router/hashes";
import type { CurrentRoute } from "../../router/router";
import { shownChatTitle } from "../../stores/chat-title";
import type { ChatViewRow } from "../../stores/chats-view";
import { memoizeByObject } from "../../stores/memo";
import { useChatsView, useCoworkers, useProjects } from "../../stores/records";
import { type StatusDescriptor, sessionStatusDescriptor } from "../../stores/session-status";
import { useSessionStatus } from "../../stores/sessions";
import { sidebarTargetForRoute } from "../../window/menu-commands";

export interface SidebarChat {
  readonly id: string;
  readonly title: string;
  readonly href: string;
  /** The session whose status is the chat's. */
  readonly sessionId: string;
}

export interface SidebarCoworker {
  readonly id: string;
  readonly name: string;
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
  }),
);

/** Coworkers by name, each with the chats that are not put away, the newest first. */
function coworkersWithChats(
  coworkers: readonly Coworker[],
  chats: readonly ChatViewRow[],
): readonly SidebarCoworker[] {
  const byCoworker = new Map<string, ChatViewRow[]>();
  for (const chat of chats) {
    if (chat.value.archived) continue;
    const { coworker_id } = chat.value;
    const known = byCoworker.get(coworker_id);
    if (known) known.push(chat);
    else byCoworker.set(coworker_id, [chat]);
  }
  return coworkers
    .map(({ id, value: { name } }) => ({
      id,
      name,
      chats: (byCoworker.get(id) ?? [])
        .toSorted((a, b) => (b.created_at ?? 0) - (a.created_at ?? 0))
        .map(sidebarChat),
    }))
    .toSorted((a, b) => a.name.localeCompare(b.name));
}

export function useSidebarModel(route: CurrentRoute): SidebarModel {
  const coworkers = useCoworkers();
  const chats = useChatsView();
  const projects = useProjects();
  const listed = useMemo(() => coworkersWithChats(coworkers, chats), [coworkers, chats]);
  const newChat = useMemo(
    () =>
      sidebarTargetForRoute(
        route,
        projects,
        listed.map(({ id }) => ({ id, projectIds: [] })),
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

/** What the chat's row says of its session, where that is worth a glance; null else. */
export function useRowStatus(sessionId: string): StatusDescriptor | null {
  const status = useSessionStatus(sessionId);
  if (!status) return null;
  const needsPerson = Boolean(status.pending_permission ?? status.pending_question);
  const descriptor = sessionStatusDescriptor(status.state, needsPerson, false, false);
  return descriptor.tone === "neutral" ? null : descriptor;
}

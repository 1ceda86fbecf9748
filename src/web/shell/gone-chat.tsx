import { sessionIdTime } from "@mivo/shared/runtime/protocol/ids";
import { isCompileSession } from "../coworkers/helper-runs";
import { useOutlasts } from "../hooks/outlasts";
import { useStoreSelector } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import type { Route } from "../router/parse-route";
import { useTablesLoaded } from "../stores/loaded";
import { chatsStore, findChat } from "../stores/records";
import { sessionListStore, useSessionStatus, wereSessionsListed } from "../stores/sessions";
import { EmptyState } from "../ui/empty-state";
import { CenteredBelowTitleBar } from "../window/chrome";

/** A chat that has just begun may be in no list yet. */
const ARRIVAL_MS = 1500;
const NEW_MS = 10_000;

/** Whether the address names a chat that was deleted, as one step back may do. */
export function useIsChatGone(route: Route): boolean {
  const id = route.name === "chat" ? route.sessionId : null;
  const isLoaded = useTablesLoaded(["chats"]);
  const hasRecord = useStoreSelector(chatsStore, () => id !== null && findChat(id) !== undefined);
  const hasStatus = useSessionStatus(id) !== undefined;
  const isListed = useStoreSelector(
    sessionListStore,
    (list) => !wereSessionsListed(list) || list.sessions.some(({ session_id }) => session_id === id),
  );
  const isUnknown = id !== null && isLoaded && !hasRecord && !hasStatus && !isListed && !isCompileSession(id);
  const isNew = isUnknown && Date.now() - sessionIdTime(id) < NEW_MS;
  return useOutlasts(isUnknown, isNew ? ARRIVAL_MS : 0);
}

export function GoneChat() {
  const { text } = useI18n();
  return (
    <CenteredBelowTitleBar>
      <EmptyState pose="peeking" title={text("chat.gone.title")} body={text("chat.gone.body")} />
    </CenteredBelowTitleBar>
  );
}

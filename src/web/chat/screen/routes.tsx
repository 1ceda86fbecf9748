/*
 * Chooses the screen for a chat or change route. A change route goes straight to its coworker's
 * screen, while a chat route is first resolved from a session id to the chat that owns it. What
 * the stores know of that id then decides between a helper's session, a training chat and an
 * ordinary chat.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { helperRunsStore, isCompileSession } from "../../coworkers/helper-runs";
import { useStoreSelector } from "../../hooks/use-store";
import type { CurrentRoute } from "../../router/router";
import { chatsStore, useChatValue } from "../../stores/records";
import { sessionListStore } from "../../stores/sessions";
import { TrainingChat } from "./change-chat";
import { ChangeChatScreen } from "./change-open";
import { ChatScreen } from "./chat-screen";
import { HelperChatScreen } from "./helper-chat";
import type { ScreenFrame } from "./layout";

type ChatRoute = Extract<CurrentRoute, { readonly name: "chat" | "change" }>;

/** The conversation that the address names. */
export function ChatRoutes({ route, ...frame }: ScreenFrame & { readonly route: ChatRoute }) {
  if (route.name === "chat") return <ChatRouteScreen {...frame} {...route} />;
  const { coworkerId, change } = route;
  return <ChangeChatScreen key={coworkerId} {...frame} coworkerId={coworkerId} change={change} />;
}

/**
 * The context is wrapped in an object so that a change chat without one is still truthy and told
 * apart from null.
 */
const changeOf = ({ training, change_context: context }: Chat) =>
  training === "change" ? { context } : null;

interface ChatRouteScreenProps extends ScreenFrame {
  /** Of the chat, or of any of its sessions. */
  readonly sessionId: string;
  readonly at?: number;
  readonly searchQuery?: string;
}

function ChatRouteScreen({ sessionId, at, searchQuery, platform, narrow }: ChatRouteScreenProps) {
  // The address may hold the chat's own id or that of any of its sessions; both lead to the same
  // chat.
  const chatId = useStoreSelector(
    chatsStore,
    (chats) =>
      chats.find(({ id, value }) => id === sessionId || value.session_ids.includes(sessionId))?.id ?? null,
  );
  const change = useChatValue(chatId ?? "", changeOf);
  const parentId = useStoreSelector(
    sessionListStore,
    ({ sessions }) => sessions.find(({ session_id }) => session_id === sessionId)?.parent_session_id ?? null,
  );
  const worksBeside = useStoreSelector(helperRunsStore, () => isCompileSession(sessionId));
  const frame = { platform, narrow };
  // A chat that owns the session takes precedence; the helper screen is for ids that no chat
  // claims.
  if (chatId === null && (parentId !== null || worksBeside))
    return <HelperChatScreen key={sessionId} {...frame} sessionId={sessionId} />;
  // As the key, the chat's id keeps the screen mounted when the address moves between sessions of
  // one chat.
  const id = chatId ?? sessionId;
  if (change) return <TrainingChat key={id} {...frame} chatId={id} change={change.context} />;
  // Compared with undefined so that a position of 0 still counts; without a position the search
  // query is dropped too.
  const place = at === undefined ? {} : { at, atSessionId: sessionId, searchQuery };
  return <ChatScreen key={id} {...frame} chatId={id} {...place} />;
}

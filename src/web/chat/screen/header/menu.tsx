import type { Chat } from "@mivo/shared/records/chat";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { LifecycleReply } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { useState } from "react";
import { featureOff } from "../../../device/bridge";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import { useI18n } from "../../../i18n/use-i18n";
import { chatHash, coworkerHash } from "../../../router/hashes";
import { navigate } from "../../../router/router";
import { appLifecycle, confirmLifecycle } from "../../../runtime/lifecycle";
import { hasCurrentAppApi } from "../../../stores/connection";
import { saveRecord } from "../../../stores/record-write";
import { findChat, useChatValue, useCoworkers } from "../../../stores/records";
import { ConfirmDialog } from "../../../ui/dialog";
import { DropdownMenu } from "../../../ui/menu";
import type { MenuEntry } from "../../../ui/menu-items";
import { pushToast } from "../../../ui/toasts";
import { openChatFolder } from "../../panel/open-folder";

interface ChatMenuProps {
  readonly chatId: string;
  readonly onRename: () => void;
  /** null where there is nothing to open. */
  readonly onDetails: (() => void) | null;
  readonly onTasks: (() => void) | null;
}

/** What the person is asked before a chat is archived or removed, or told where that did not work. */
type Question =
  | { readonly about: "working" | "failed"; readonly again: () => void }
  | { readonly about: "blocked"; readonly chatId: string }
  | { readonly about: "delete" };

const wholeChat = (chat: Chat) => chat;

async function togglePin(chatId: string): Promise<void> {
  const chat = findChat(chatId)?.value;
  if (!chat || chat.archived || !hasCurrentAppApi()) return;
  const { pinned_at, ...unpinned } = chat;
  const next = pinned_at === undefined ? { ...chat, pinned_at: Date.now() } : unpinned;
  await saveRecord("chats", chatId, next, chat);
}

/** What can be done with a whole chat. */
export function ChatMenu({ chatId, onRename, onDetails, onTasks }: ChatMenuProps) {
  const { text } = useI18n();
  const chat = useChatValue(chatId, wholeChat);
  const [question, setQuestion] = useState<Question | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  if (!chat) return null;

  async function archive(confirmed = false): Promise<void> {
    setQuestion(null);
    let reply: LifecycleReply = { state: "partial" };
    try {
      reply = await appLifecycle("chat", chat?.archived ? "restore" : "archive", chatId, confirmed);
    } catch (error) {
      reportHandledError(error, { site: "runtime.app_lifecycle", sessionId: chatId });
    }
    if (reply.state === "blocked") setQuestion({ about: "blocked", chatId: reply.chat_id });
    else if (reply.state === "confirm") setQuestion({ about: "working", again: () => void archive(true) });
    else if (reply.state === "partial")
      setQuestion({ about: "failed", again: () => void archive(confirmed) });
    else if (reply.dismissed > 0)
      pushToast({
        tone: "info",
        title: { key: "chat.archiveDismissed", values: { count: reply.dismissed } },
      });
  }
  async function remove(): Promise<void> {
    setDeleting(true);
    const isDone = await confirmLifecycle("chat", "remove", chatId);
    setDeleting(false);
    if (!isDone) return setQuestion({ about: "failed", again: () => void remove() });
    setQuestion(null);
    if (chat) navigate(coworkerHash(chat.coworker_id));
  }

  const entry = (key: MessageKey, icon: MenuEntry["icon"], onSelect: () => void): MenuEntry => ({
    label: text(key),
    track: key,
    ...(icon && { icon }),
    onSelect,
  });
  const { folder } = chat;
  const isLocal = chat.project_id === null && !featureOff("openLocally");
  const pin =
    chat.pinned_at === undefined
      ? entry("chat.menu.pin", "pin", () => void togglePin(chatId))
      : entry("chat.menu.unpin", "pin-off", () => void togglePin(chatId));
  const items = [
    entry("chat.menu.rename", "pencil", onRename),
    ...(chat.archived ? [] : [pin]),
    ...(onDetails ? [entry("chat.menu.details", "info", onDetails)] : []),
    ...(onTasks ? [entry("chat.menu.tasks", "sparkles", onTasks)] : []),
    ...(isLocal && folder !== undefined
      ? [entry("newChat.personal.openFolder", "folder", () => void openChatFolder(folder))]
      : []),
    entry(chat.archived ? "common.unarchive" : "chat.menu.archive", "archive", () => void archive()),
    ...(isLocal
      ? [
          {
            ...entry("chat.menu.delete", "trash", () => setQuestion({ about: "delete" })),
            tone: "danger" as const,
          },
        ]
      : []),
  ];
  return (
    <>
      <DropdownMenu
        variant="ghost"
        track="chat.header.moreActions"
        label={text("chat.header.moreActions")}
        menuLabel={text("chat.menu.label")}
        items={items}
      />
      {question && (
        <ChatQuestion
          question={question}
          chat={chat}
          busy={isDeleting}
          onDelete={() => void remove()}
          onClose={() => setQuestion(null)}
        />
      )}
    </>
  );
}

interface ChatQuestionProps {
  readonly question: Question;
  readonly chat: Chat;
  readonly busy: boolean;
  readonly onDelete: () => void;
  readonly onClose: () => void;
}

const QUESTIONS = {
  working: { key: "chat.archiveWorking", confirm: "chat.archiveWorking.confirm" },
  blocked: { key: "chat.archiveBlocked", confirm: "chat.archiveBlocked.open" },
  failed: { key: "manage.failed", confirm: "common.tryAgain" },
  delete: { key: "chat.delete", confirm: "chat.menu.delete" },
} as const;

function ChatQuestion({ question, chat, busy, onDelete, onClose }: ChatQuestionProps) {
  const { text } = useI18n();
  const coworkers = useCoworkers();
  const asked = question.about === "blocked" ? findChat(question.chatId)?.value : chat;
  const agent = coworkers.find(({ id }) => id === asked?.coworker_id)?.value.name ?? "";
  const { key, confirm } = QUESTIONS[question.about];
  const values = { agent, title: chat.title };
  return (
    <ConfirmDialog
      open
      title={text(`${key}.title`, values)}
      body={text(`${key}.body`, values)}
      cancelLabel={text("common.cancel")}
      cancelTrack="common.cancel"
      confirmLabel={text(confirm)}
      confirmTrack={confirm}
      danger={question.about === "delete"}
      busy={busy}
      onCancel={onClose}
      onConfirm={() => {
        if (question.about === "delete") return onDelete();
        if (question.about !== "blocked") return question.again();
        onClose();
        navigate(chatHash(question.chatId));
      }}
    />
  );
}

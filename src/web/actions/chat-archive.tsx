import { reportHandledError } from "@mivo/shared/report/handled";
import type { LifecycleReply } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { createExternalStore, type ExternalStore } from "@mivo/shared/stores/external-store";
import { type ReactNode, useState } from "react";
import { useStableCallback } from "../hooks/stable-callback";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { chatHash } from "../router/hashes";
import { navigate } from "../router/router";
import { appLifecycle } from "../runtime/lifecycle";
import { onAppDataReset } from "../stores/lifecycle";
import { findChat, findCoworker, subscribeChats } from "../stores/records";
import { ConfirmDialog } from "../ui/dialog";
import { pushToast } from "../ui/toasts";

type Action = "archive" | "restore";

interface ArchiveRequest {
  readonly action: Action;
  /** The chat's row is not shown meanwhile. */
  readonly hidden: boolean;
  /** It is done, but the records here do not tell yet. */
  readonly settled: boolean;
}

interface Question {
  readonly chatId: string;
  /** The chat whose hidden row shows again for the question. */
  readonly returnTo: string | null;
}
type ArchiveQuestion = Question &
  (
    | { readonly about: "working" | "failed"; readonly run: () => void }
    | { readonly about: "blocked"; readonly blockedBy: string }
  );

interface ArchiveState {
  readonly requests: ReadonlyMap<string, ArchiveRequest>;
  /** The person is asked one after another. */
  readonly questions: readonly ArchiveQuestion[];
}

/** What a list of chats does about the row that has the focus. */
export interface ArchiveOwner {
  /** Called just before a row is hidden. */
  readonly beforeHide: (chatId: string) => void;
  /** Called when a hidden row shows again, just before a dialog opens. */
  readonly focusReturned: (chatId: string) => void;
}

const NOTHING: ArchiveState = { requests: new Map(), questions: [] };

/** Shared by the lists that hide the rows of chats on their way into the archive, or out of it. */
export const chatArchiveStore = createExternalStore(NOTHING);

const isShown = (chatId: string, { action }: Pick<ArchiveRequest, "action">): boolean => {
  const chat = findChat(chatId);
  return !chat || chat.value.archived === (action === "archive");
};

subscribeChats(() => {
  const { requests, questions } = chatArchiveStore.getSnapshot();
  const left = [...requests].filter(([id, request]) => !request.settled || !isShown(id, request));
  if (left.length < requests.size) chatArchiveStore.set({ requests: new Map(left), questions });
});
onAppDataReset(() => chatArchiveStore.set(NOTHING));

interface ArchiveChange {
  readonly chatId: string;
  readonly action: Action;
  readonly hidesNow: boolean;
  /** The person knows that work stops for it. */
  readonly confirmed?: boolean;
}

async function askRuntime({ action, chatId, confirmed }: ArchiveChange): Promise<LifecycleReply> {
  try {
    return await appLifecycle("chat", action, chatId, confirmed);
  } catch (error) {
    reportHandledError(error, { site: "runtime.app_lifecycle", sessionId: chatId });
    return { state: "partial" };
  }
}

function questionFor(
  reply: LifecycleReply,
  question: Question,
  again: (confirmed: boolean) => void,
  confirmed: boolean,
): readonly ArchiveQuestion[] {
  switch (reply.state) {
    case "confirm":
      return [{ ...question, about: "working", run: () => again(true) }];
    case "blocked":
      return [{ ...question, about: "blocked", blockedBy: reply.chat_id }];
    case "partial":
      return [{ ...question, about: "failed", run: () => again(confirmed) }];
    case "done":
      return [];
  }
}

/** Archives a chat or brings it back. With an owner the store is the shared one, and rows are hidden meanwhile. */
export async function changeChatArchive(
  store: ExternalStore<ArchiveState>,
  change: ArchiveChange,
  owner?: ArchiveOwner,
): Promise<void> {
  const { chatId, action, confirmed = false } = change;
  const isShared = owner !== undefined;
  if (isShared && store.getSnapshot().requests.has(chatId)) return;
  const request = { action, hidden: confirmed || change.hidesNow, settled: false };
  if (request.hidden) owner?.beforeHide(chatId);
  const { requests: before, questions } = store.getSnapshot();
  store.set({ requests: new Map(before).set(chatId, request), questions });

  const reply = await askRuntime({ ...change, confirmed });
  const state = store.getSnapshot();
  // The data may be another person's by now.
  if (isShared && state.requests.get(chatId) !== request) return;
  const requests = new Map(state.requests);
  if (isShared && reply.state === "done" && !isShown(chatId, request))
    requests.set(chatId, { action, hidden: true, settled: true });
  else requests.delete(chatId);
  const question = { chatId, returnTo: isShared && request.hidden ? chatId : null };
  const again = (isConfirmed: boolean) =>
    void changeChatArchive(store, { ...change, confirmed: isConfirmed }, owner);
  store.set({
    requests,
    questions: [...state.questions, ...questionFor(reply, question, again, confirmed)],
  });
  if (reply.state === "done" && reply.dismissed > 0)
    pushToast({
      tone: "info",
      title: { key: "chat.archiveDismissed", values: { count: reply.dismissed } },
    });
}

interface ChatArchive {
  readonly archive: (chatId: string, hidesNow?: (chatId: string) => boolean) => void;
  readonly restore: (chatId: string) => void;
  readonly requests: ArchiveState["requests"];
  readonly dialog: ReactNode;
}

export function useChatArchive(owner?: ArchiveOwner): ChatArchive {
  const [ownStore] = useState(() => createExternalStore(NOTHING));
  const store = owner ? chatArchiveStore : ownStore;
  const { requests, questions } = useStore(store);
  const [question] = questions;
  const change = useStableCallback((chatId: string, action: Action, hidesNow: boolean) => {
    void changeChatArchive(store, { chatId, action, hidesNow }, owner);
  });
  const drop = () => {
    const state = store.getSnapshot();
    store.set({ ...state, questions: state.questions.filter((each) => each !== question) });
  };
  return {
    archive: (chatId, hidesNow) => change(chatId, "archive", hidesNow?.(chatId) ?? false),
    restore: (chatId) => change(chatId, "restore", true),
    requests,
    dialog: question && (
      <ArchiveDialog
        key={`${question.chatId} ${question.about}`}
        question={question}
        onClose={drop}
        beforeOpen={() => question.returnTo !== null && owner?.focusReturned(question.returnTo)}
      />
    ),
  };
}

const WORDS = {
  working: { key: "chat.archiveWorking", confirm: "chat.archiveWorking.confirm" },
  blocked: { key: "chat.archiveBlocked", confirm: "chat.archiveBlocked.open" },
  failed: { key: "manage.failed", confirm: "common.tryAgain" },
} as const;

interface ArchiveDialogProps {
  readonly question: ArchiveQuestion;
  readonly onClose: () => void;
  readonly beforeOpen: () => void;
}

function ArchiveDialog({ question, onClose, beforeOpen }: ArchiveDialogProps) {
  const { text } = useI18n();
  const { key, confirm } = WORDS[question.about];
  const chat = findChat(question.about === "blocked" ? question.blockedBy : question.chatId)?.value;
  const agent = findCoworker(chat?.coworker_id)?.value.name ?? "";
  return (
    <ConfirmDialog
      open
      title={text(`${key}.title`, { agent })}
      body={text(`${key}.body`, { agent })}
      cancelLabel={text("common.cancel")}
      cancelTrack="common.cancel"
      confirmLabel={text(confirm)}
      confirmTrack={confirm}
      beforeOpen={beforeOpen}
      onCancel={onClose}
      onConfirm={() => {
        onClose();
        if (question.about === "blocked") navigate(chatHash(question.blockedBy));
        else question.run();
      }}
    />
  );
}

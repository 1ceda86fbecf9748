import type { Chat } from "@mivo/shared/records/chat";
import type { LimitMode } from "@mivo/shared/records/hard-limit";
import { useState } from "react";
import { useCoworkerToAsk } from "../../coworkers/ask-to-change";
import { featureOff } from "../../device/bridge";
import type { I18n } from "../../i18n/use-i18n";
import { changeHardLimitMode } from "../../limits/change";
import type { LimitRecord } from "../../limits/compile";
import { limitHref } from "../../limits/links";
import { limitAppliesTo } from "../../limits/records";
import { toastLimitChange } from "../../limits/toast";
import { changeHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { changeRecord } from "../../stores/record-write";
import { findChat, findHardLimit, type RecordRow, useChatsView, useHardLimits } from "../../stores/records";
import { Button } from "../../ui/button";
import { kindTextValues, permissionBlockedKey } from "../wording/step-keys";
import type { LimitRefusal } from "./model/model";
import { useTranscriptChat } from "./parts";
import { PermissionPrompt } from "./permission/prompt";

interface LimitsBlockedCardProps {
  readonly refusal: LimitRefusal;
  readonly agent: string;
  readonly text: I18n["text"];
  /** Whose limit it is; otherwise that of the chat on screen. */
  readonly chatId?: string;
}

/** One of the chat's limits stopped the coworker. The person can change it from here. */
export function LimitsBlockedCard({ refusal, agent, text, chatId }: LimitsBlockedCardProps) {
  const { limit: words, kind, facts } = refusal;
  const { chat, limit, href, isSwitched, isSaving, switchTo } = useAskFirst(refusal, text, chatId);
  const projectId = limit?.value.project_id ?? null;
  const owner = useCoworkerToAsk(projectId === null ? chat?.value.coworker_id : undefined, projectId);
  const canChange = !featureOff("hardLimits");
  const detail = text(permissionBlockedKey(kind), kindTextValues(kind, agent, facts));
  function askToChange() {
    if (!chat || !limit || owner === undefined) return;
    const about = { limitId: limit.id, limit: limit.value.text, action: detail };
    const from = { chatId: chat.id, chat: chat.value.title };
    navigate(changeHash(owner, { ...about, ...(projectId !== null && { projectId }), ...from }));
  }
  return (
    <>
      <PermissionPrompt
        state="blocked"
        title={text("chat.blocked.title", { limit: words })}
        detail={detail}
        limits={{ label: text("chat.blocked.seeLimits"), href }}
        actions={
          canChange && (
            <>
              {!featureOff("coworkerFolders") && (
                <Button
                  variant="primary"
                  size="sm"
                  track="chat.blocked.changeLimit"
                  disabled={isSaving || !limit || owner === undefined}
                  onClick={askToChange}
                >
                  {text("chat.blocked.changeLimit")}
                </Button>
              )}
              <Button
                variant="secondary"
                size="sm"
                track="chat.blocked.askFirst"
                busy={isSaving && !isSwitched}
                disabled={isSaving || !limit || limit.value.mode === "ask_first"}
                onClick={() => switchTo("ask_first")}
              >
                {text("chat.blocked.askFirst")}
              </Button>
            </>
          )
        }
      />
      {isSwitched && limit?.value.mode === "ask_first" && (
        <div role="status" className="flex flex-wrap items-center gap-space-8 text-secondary text-small">
          <span className="wrap-anywhere">{text("chat.blocked.askFirstDone", { limit: words, agent })}</span>
          {canChange && (
            <Button
              variant="ghost"
              size="sm"
              track="chat.blocked.undo"
              busy={isSaving}
              disabled={isSaving || !limit}
              onClick={() => switchTo("enforced")}
            >
              {text("chat.blocked.undo")}
            </Button>
          )}
        </div>
      )}
    </>
  );
}

type SwitchNote = NonNullable<Chat["limit_mode_notes"]>[number];

/** The next session of a chat counts its events anew, so that their number alone does not name a refusal. */
const isAbout = (note: SwitchNote, { seq, limit }: Pick<LimitRefusal, "seq" | "limit">): boolean =>
  note.seq === seq && note.text === limit;

/** The limit that a refusal quotes, among those that hold in its chat. */
function refusedLimit(
  refusal: LimitRefusal,
  chat: Chat | undefined,
  limits: readonly LimitRecord[],
): LimitRecord | undefined {
  const note = chat?.limit_mode_notes?.find((switched) => isAbout(switched, refusal));
  return limits.find(
    ({ id, value }) =>
      chat !== undefined &&
      value.text === refusal.limit &&
      limitAppliesTo(value, chat.coworker_id, chat.project_id) &&
      (!note || note.limit_id === id),
  );
}

/** Has the limit of a refusal ask the person from now on, and takes that back. */
function useAskFirst(refusal: LimitRefusal, text: I18n["text"], shownIn: string | undefined) {
  const { seq, limit: words } = refusal;
  const openChat = useTranscriptChat();
  const chatId = findChat(shownIn ?? openChat ?? "")?.id;
  const chat = useChatsView().find(({ id }) => id === chatId);
  const limits = useHardLimits();
  const limit = refusedLimit(refusal, chat?.value as Chat | undefined, limits);
  const scope = chat ? { coworkerId: chat.value.coworker_id, projectId: chat.value.project_id } : null;
  const [isSaving, setIsSaving] = useState(false);

  async function change(id: string, { id: limitId, value }: LimitRecord, mode: LimitMode): Promise<void> {
    setIsSaving(true);
    const failure = await changeHardLimitMode({ id: limitId, value }, mode, () =>
      noteSwitch(id, refusal, mode === "ask_first" ? { seq, limit_id: limitId, text: words } : null),
    );
    setIsSaving(false);
    toastLimitChange(failure, `blocked-limit:${id}:${seq}`, text, () => {
      const now = findHardLimit(limitId);
      if (now?.value.text === words) void change(id, now, mode);
    });
  }
  return {
    chat,
    limit,
    href: limitHref(words, scope, limits),
    isSaving,
    isSwitched: chat?.value.limit_mode_notes?.some((note) => isAbout(note, refusal)) ?? false,
    switchTo(mode: LimitMode) {
      if (chatId !== undefined && limit) void change(chatId, limit, mode);
    },
  };
}

/** Keeps in the chat what its card did, for whoever sees the card later. */
async function noteSwitch(chatId: string, refusal: LimitRefusal, note: SwitchNote | null): Promise<boolean> {
  const chat: RecordRow<"chats"> | undefined = findChat(chatId);
  if (!chat) return true;
  return changeRecord("chats", chat.id, (value) => {
    const others = (value.limit_mode_notes ?? []).filter((known) => !isAbout(known, refusal));
    return { ...value, limit_mode_notes: note ? [...others, note] : others };
  });
}

/*
 * Draws the card of a chat whose work broke off and offers to send the message again, where that
 * is possible, or to leave it unanswered. Both buttons go through `run`, which locks them during
 * the call and turns a failure into a toast. `leave` and `sendAgain` therefore give the same kind
 * of result. On success the card changes nothing about itself beyond unlocking the buttons.
 */
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { useState } from "react";
import type { SendResult } from "../../chat/delivery/outcome";
import { sendAgain } from "../../chat/delivery/resend";
import { continueErrorCopy } from "../../chat/notices/command-error";
import { PromptCard } from "../../chat/transcript/permission/prompt";
import type { I18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { Button, LINK_BUTTON_CLASSES } from "../../ui/button";
import { NavLink } from "../../ui/nav-link";
import { showErrorToast } from "../../ui/toasts";
import type { UnfinishedChat } from "../waiting";
import { ItemMeta } from "./item-meta";

interface UnfinishedItemProps {
  readonly item: UnfinishedChat;
  readonly i18n: I18n;
  readonly moment: Date;
}

/** The person wants no answer any more to the message that the list shows. */
async function leave({ chatId, key }: UnfinishedChat): Promise<SendResult> {
  const client = currentRuntime();
  // A missing client is reported like a call without an answer, so `run` needs no case of its own
  // for it.
  if (!client) return { ok: false, error: NO_ANSWER };
  // The call wants a session, not a chat, so the chat's active one is looked up at the time of the
  // click. `key` says which message is meant.
  const request = { session_id: activeSessionOf(chatId), key };
  const reply = await client.call(sessionTools.leave_unanswered, request);
  // A failed reply already has the shape that `run` reads; of a good one only the success is
  // passed on.
  return reply.ok ? { ok: true } : reply;
}

/** Work that broke off, for the person to have it go on or to leave it at that. */
export function UnfinishedItem({ item, i18n, moment }: UnfinishedItemProps) {
  const { text } = i18n;
  const { chatId, agent, project, chat, canSendAgain, at } = item;
  const [isBusy, setIsBusy] = useState(false);
  // The action has to resolve on failure too: if it threw, the line that unlocks the buttons would
  // not be reached.
  async function run(action: () => Promise<SendResult>) {
    setIsBusy(true);
    const result = await action();
    setIsBusy(false);
    if (result.ok) return;
    // The copy gives its own `code` for the report, which is used instead of the one in the
    // result.
    const { title, detail, code } = continueErrorCopy(result.error.code, agent);
    // The chat's id in the key keeps the toasts of different chats apart.
    showErrorToast(title, { key: `unfinished:${chatId}`, detail, report: { code } });
  }
  return (
    <PromptCard
      meta={
        <ItemMeta agent={agent} i18n={i18n} moment={moment} at={at}>
          {text("needsYou.item.meta", { agent, project, chat })}
        </ItemMeta>
      }
    >
      <p className="text-pretty">
        {text(canSendAgain ? "needsYou.unfinished.again" : "needsYou.unfinished.look", { agent })}
      </p>
      <div className="flex flex-wrap items-center gap-x-space-12 gap-y-space-8">
        {canSendAgain && (
          <Button
            variant="primary"
            track="chat.sendAgain.action"
            disabled={isBusy}
            onClick={() => void run(() => sendAgain(chatId))}
          >
            {text("chat.sendAgain.action")}
          </Button>
        )}
        <Button
          variant="secondary"
          track="common.dismiss"
          disabled={isBusy}
          onClick={() => void run(() => leave(item))}
        >
          {text("common.dismiss")}
        </Button>
        <NavLink href={chatHash(chatId)} track="needsYou.openChat" className={LINK_BUTTON_CLASSES}>
          {text("needsYou.openChat")}
        </NavLink>
      </div>
    </PromptCard>
  );
}

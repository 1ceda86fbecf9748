import { isScheduledSource } from "@mivo/shared/coworkers/learned";
import { useCallback } from "react";
import { useHelperRuns } from "../../coworkers/helper-runs";
import { useI18n } from "../../i18n/use-i18n";
import type { RequestApproval } from "../../needs-you/approvals-of-chats";
import { type NeedsYouBoard, useNeedsYouBoard } from "../../needs-you/board";
import { chatHash } from "../../router/hashes";
import { useSessionStatus } from "../../stores/sessions";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { useOpenChat } from "../open/open-chat";
import { PermissionGroup } from "../transcript/permission/card";

/** Shows that the coworker learns from the open chat just now, and what it asks meanwhile. */
export function LearningRunCard() {
  const { text } = useI18n();
  const { chatId, source } = useOpenChat();
  const { runs, helpers } = useHelperRuns();
  const run = runs.get(chatId);
  const isOver = useSessionStatus(run?.sessionId ?? null)?.state === "done";
  if (!run || !helpers.has(run.sessionId) || isOver) return null;
  return (
    <>
      <div
        role="status"
        className="flex items-center gap-space-8 rounded-lg border border-subtle bg-surface px-space-14 py-space-10 text-secondary text-small"
      >
        <Icon name="sparkles" size={16} className="shrink-0 animate-pulse motion-reduce:animate-none" />
        <span className="wrap-anywhere min-w-0 flex-1">
          {text("chat.learning.running", {
            agent: source.agent,
            source: isScheduledSource(run.source) ? "scheduled" : "chat",
          })}
        </span>
        <NavLink
          href={chatHash(run.sessionId)}
          track="chat.learning.watch"
          className="shrink-0 rounded-sm font-semibold hover:underline"
        >
          {text("chat.learning.watch")}
        </NavLink>
      </div>
      <LearningRequest sessionId={run.sessionId} />
    </>
  );
}

function LearningRequest({ sessionId }: { readonly sessionId: string }) {
  const { text, formatTime } = useI18n();
  const { source, answers } = useOpenChat();
  const findRequest = useCallback(
    ({ approvals }: NeedsYouBoard) =>
      approvals.find(
        (approval): approval is RequestApproval =>
          approval.type === "request" && approval.sessionId === sessionId,
      ),
    [sessionId],
  );
  const request = useNeedsYouBoard(findRequest);
  return (
    request && (
      <PermissionGroup
        key={request.requestId}
        permission={request}
        target={sessionId}
        agent={source.agent}
        text={text}
        formatTime={formatTime}
        locked={false}
        answering={answers.answering}
        onApprove={answers.approve}
        onDeny={answers.deny}
      />
    )
  );
}

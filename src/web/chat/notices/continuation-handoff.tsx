/*
 * Marks the place where a chat went on in another session, with a title, a reason and a button
 * that opens what was handed over. The session and request ids in the switch find both the project
 * of the move and the handed-over text. That text is read only once the dialog is open and is kept
 * in the dialog's state, so closing it drops the text and opening it again reads anew.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useState } from "react";
import { useStoreSelector } from "../../hooks/use-store";
import { useI18n } from "../../i18n/use-i18n";
import { currentRuntime } from "../../stores/current-runtime";
import { chatsStore, findChat, useProjects } from "../../stores/records";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { ConfirmDialog } from "../../ui/dialog";
import { readContinuation } from "../delivery/continuation/call";
import { MessageMarkdown } from "../markdown/text";
import type { EngineSwitch } from "../transcript/model/model";

/** The project that the person moved the chat to; null where only the AI app is another one. */
function useMovedTo({ sessionId, requestId }: EngineSwitch): string | null {
  // A chat can hold several moves, so the one with this switch's request id is looked for. With no
  // chat or no such move the id is undefined.
  const projectId = useStoreSelector(chatsStore, () => {
    const moves = Object.values(findChat(sessionId)?.value.onboarding_moves ?? {});
    return moves.find(({ request_id }) => request_id === requestId)?.project_id;
  });
  // Null also where the project is no longer in the list; the texts then speak of the AI app or
  // the folder instead.
  return useProjects().find(({ id }) => id === projectId)?.value.name ?? null;
}

interface ContinuationHandoffProps {
  readonly value: EngineSwitch;
  /** The coworker's name. */
  readonly agent: string;
}

/** Where a chat went on in another session, with what that was told. */
export function ContinuationHandoff({ value, agent }: ContinuationHandoffProps) {
  const { text } = useI18n();
  const project = useMovedTo(value);
  // A known project wins over forFolder, so a chat moved to a project is told as a move even if
  // both are set.
  const followsFolder = project === null && value.forFolder === true;
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div className="flex flex-col items-start gap-space-2 border-subtle border-t pt-space-12 text-secondary text-small">
      <p className="font-strong">
        {followsFolder
          ? text("chat.recovered.folder.title", { agent })
          : project === null
            ? text("chat.switch.title", { engine: value.engine })
            : text("chat.switch.moved", { project })}
      </p>
      <p>
        {followsFolder
          ? text("chat.recovered.folder.body", { agent })
          : project === null || value.reason === "quota"
            ? text(`chat.switch.${value.reason}`, {
                engine: value.sourceEngine || text("chat.switch.source"),
              })
            : text("chat.switch.movedByPerson")}
      </p>
      <BaseButton track="chat.switch.open" className={LINK_BUTTON_CLASSES} onClick={() => setIsOpen(true)}>
        {text("chat.switch.open")}
      </BaseButton>
      {isOpen && <HandoffDialog value={value} onClose={() => setIsOpen(false)} />}
    </div>
  );
}

/**
 * The two words double as the ends of message keys, as in "chat.switch.summary.loading", so
 * renaming one means renaming its text.
 */
type Summary = { readonly text: string } | "loading" | "unavailable";

/**
 * Without a client or with a failed answer it ends quietly as "unavailable". Only an answer that
 * came but does not fit is reported.
 */
async function readHandoff({ sessionId, requestId }: EngineSwitch): Promise<Summary> {
  const client = currentRuntime();
  if (!client) return "unavailable";
  const answer = await readContinuation(client, { session_id: sessionId, request_id: requestId });
  if (!answer.ok) return "unavailable";
  const { session_id, request_id, phase, handoff } = answer.data;
  // The answer has to be for this very session and request, and complete, or the text of another
  // or unfinished move could be shown.
  const isIt = session_id === sessionId && request_id === requestId && phase === "complete";
  if (isIt && handoff) return { text: handoff };
  const fault = new Error("Committed continuation handoff is unavailable or inconsistent");
  reportHandledError(fault, { site: "chat.switch-handoff", sessionId });
  return "unavailable";
}

function HandoffDialog({ value, onClose }: { readonly value: EngineSwitch; readonly onClose: () => void }) {
  const { text } = useI18n();
  const [summary, setSummary] = useState<Summary>("loading");
  useEffect(() => {
    // A read starts only from "loading". The retry button just sets that state again, which runs
    // this effect once more, while a finished read stops here.
    if (summary !== "loading") return;
    let isWanted = true;
    void readHandoff(value).then((read) => {
      if (isWanted) setSummary(read);
    });
    // Closing the dialog, or another switch in its place, lets a late answer go unused.
    return () => {
      isWanted = false;
    };
  }, [value, summary]);
  const hasFailed = summary === "unavailable";
  return (
    <ConfirmDialog
      open
      title={text("chat.switch.summary.title", { engine: value.engine })}
      body={text(`chat.switch.summary.${typeof summary === "string" ? summary : "body"}`)}
      cancelLabel={text("chat.switch.summary.close")}
      cancelTrack="chat.switch.summary.close"
      onCancel={onClose}
      confirmLabel={hasFailed ? text("chat.switch.summary.retry") : null}
      confirmTrack="chat.switch.summary.retry"
      onConfirm={() => setSummary("loading")}
    >
      {typeof summary === "object" && <MessageMarkdown text={summary.text} />}
    </ConfirmDialog>
  );
}

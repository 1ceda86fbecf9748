/*
 * Shows the form for a problem report or feedback and sends it. The draft lives in a form store
 * and so outlasts the dialog, while the phase and the reference belong to one opening. Sending
 * joins the words with a snapshot of the chat read at that moment, and the outcome sets the next
 * phase, which decides the view, the focus and the status line. The preview of the contents takes
 * the same path as sending, up to the request.
 */
import type { FeedbackRequest } from "@mivo/shared/report/telemetry";
import { useEffect, useRef, useState } from "react";
import { z } from "zod";
import { changeChatKey, useChangeChat } from "../../chat/screen/change-chats";
import { useStillShown } from "../../hooks/still-shown";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { useRoute } from "../../router/router";
import { useFormDraft } from "../../stores/form-draft";
import { Button } from "../../ui/button";
import { HeadedDialog } from "../../ui/dialog";
import { Field } from "../../ui/field";
import { focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import { pushToast } from "../../ui/toasts";
import {
  closeReportDialog,
  type ReportDialogState,
  type ReportKind,
  reportBrowserChat,
} from "../dialog-state";
import { loadReportInfo, useReportInfo } from "../info";
import { ContentsToSend } from "./contents";
import { feedbackMessage, prefillText, REPORT_TEXT_LIMIT } from "./request";
import { type ReportOutcome, sendProblemReport } from "./send-problem";
import { chatSummary, type DiagnosticSnapshot, diagnosticSnapshot } from "./snapshot";

type Words = { readonly [Part in "title" | "body" | "what"]: MessageKey };

/**
 * "problem" is no ReportKind: it stands for a dialog that was opened without one.
 */
const WORDS: { readonly [Kind in ReportKind | "problem"]: Words } = {
  problem: {
    title: "settings.report.title",
    body: "settings.report.body",
    what: "settings.report.what",
  },
  feedback: {
    title: "report.feedback.title",
    body: "report.feedback.body",
    what: "report.feedback.what",
  },
  either: { title: "report.either.title", body: "report.either.body", what: "report.either.what" },
};

/**
 * Goes from writing to sending and on to the outcome. After an outcome other than "sent" the form
 * is still there, and another try goes through sending again.
 */
type Phase = "writing" | "sending" | ReportOutcome["phase"];

/**
 * "writing" and "sent" have no line here: the first shows nothing, the second replaces the whole
 * form.
 */
const STATUS = {
  sending: "report.gathering",
  failed: "settings.report.notSent",
  off: "settings.report.notSentOff",
  offline: "settings.report.offline",
} as const satisfies { readonly [Shown in Phase]?: MessageKey };

interface ReportChatContext {
  readonly onChat: boolean;
  /** Reads how things stand now. */
  readonly read: () => DiagnosticSnapshot;
}

/** What the page adds to the person's words. A page in a browser tells of the chat alone, and not what was said. */
function useReportChatContext({ browserChat }: ReportDialogState): ReportChatContext {
  const route = useRoute();
  // A hook has to run on every render, so routes other than a change pass a key as well instead of
  // skipping the call.
  const change = useChangeChat(route.name === "change" ? changeChatKey(route.coworkerId, route.change) : "");
  if (browserChat !== undefined)
    return {
      onChat: browserChat !== null,
      // An undefined browserChat means that the page does not run in a browser; null means that it
      // does, but without a chat to tell of. Both the notice and this function depend on that
      // difference.
      read() {
        // Asked again at each read, because another person may have signed in since the dialog
        // opened. The answer is then null and nothing about the chat is added.
        const sessionId = reportBrowserChat();
        // The empty events must come after the spread, so that they win over any that the summary
        // brings.
        return sessionId === null ? {} : { chat: { ...chatSummary(sessionId), events: [] } };
      },
    };
  // Follows the route of now, not the one on which the dialog was opened. A change counts as a
  // chat once it has a session.
  const chatId = route.name === "chat" ? route.sessionId : (change?.sessionId ?? null);
  return { onChat: chatId !== null, read: () => diagnosticSnapshot(chatId) };
}

/** Says what goes with the person's words, takes them, and keeps them until they were sent. */
export function ProblemReportDialog({ dialog }: { readonly dialog: ReportDialogState }) {
  const { text } = useI18n();
  // Made once, so that the form stays the same object and its start text does not shift between
  // renders; forget writes that same text back.
  const [form] = useState(() => ({ name: "report", schema: z.string(), start: prefillText(text, dialog) }));
  // Another failure is another report.
  const [draft, write] = useFormDraft(form, dialog.prefill?.code ?? "");
  const forget = () => write(form.start);
  const [phase, setPhase] = useState<Phase>("writing");
  const [reference, setReference] = useState<string | null>(null);
  const info = useReportInfo();
  useEffect(() => void loadReportInfo(), []);
  const sender = info?.sender;
  const chat = useReportChatContext(dialog);
  const field = useRef<HTMLTextAreaElement>(null);
  const close = useRef<HTMLButtonElement>(null);
  const words = WORDS[dialog.reportKind ?? "problem"];
  // Locks the field while the report is on its way, so the words on screen stay those that were
  // sent.
  const isSending = phase === "sending";

  // The person goes on below what is there already.
  useEffect(() => field.current?.setSelectionRange(REPORT_TEXT_LIMIT, REPORT_TEXT_LIMIT), []);
  // Runs after the render that the phase caused. By then the close button of the final view
  // exists, and the field, disabled during sending, can take focus again after a failure. While
  // sending, the focus is left where it is.
  useEffect(() => {
    if (phase === "sent") focusElement(close.current);
    else if (phase !== "sending") focusElement(field.current);
  }, [phase]);

  // A ref rather than a plain value: send goes on after its await with the variables of an old
  // render, and must still learn whether the dialog was closed meanwhile.
  const isOpen = useStillShown();

  // Cancelling throws the words away. Closing the dialog by its onClose does not, so the same
  // draft is there at the next opening.
  function cancel() {
    forget();
    closeReportDialog();
  }

  async function send() {
    const request = feedbackMessage(draft, dialog);
    // Without a request the phase stays as it is and nothing leaves.
    if (!request) return;
    setPhase("sending");
    // The chat is read at the press of the button, so the report tells how things stand then and
    // not at the opening.
    const outcome = await sendProblemReport({ ...request, ...chat.read() });
    // The draft is given up on success alone; after any other outcome the person can send the same
    // words again. This also holds when the dialog was closed during the wait.
    if (outcome.phase === "sent") {
      forget();
      setReference(outcome.reference);
    }
    setPhase(outcome.phase);
    // Closing keeps a report back, but not one that has left already.
    if (!isOpen.current && outcome.phase === "sent" && outcome.reference !== null)
      pushToast({
        tone: "info",
        title: { key: "report.sentAnyway", values: { reference: outcome.reference } },
      });
  }

  /** Until there are words, the rest can be looked at without them. */
  function readWhole(): FeedbackRequest | null {
    // A blank draft, even one of spaces, is replaced by "…", so that there is a request to show
    // before anything was written.
    const request = feedbackMessage(draft.trim() || "…", dialog);
    return request && { ...request, ...chat.read() };
  }

  // Shared by the two views that have no form. The ref lets the focus move here once the report
  // was sent.
  const closing = (
    <Button
      variant="primary"
      track="settings.report.close"
      ref={close}
      availableReadOnly
      onClick={closeReportDialog}
    >
      {text("settings.report.close")}
    </Button>
  );
  // Comes before the check for reports being off, so a report that has left is confirmed even if
  // the info says off by now.
  if (phase === "sent")
    return (
      <HeadedDialog title={text(words.title)} width="lg" onClose={closeReportDialog} actions={closing}>
        <p role="status" className="flex gap-space-6 text-success">
          <Icon name="circle-check" className="mt-space-2" />
          {reference === null
            ? text("settings.report.sent")
            : text("settings.report.sentReference", { reference })}
        </p>
      </HeadedDialog>
    );
  // The info may arrive after the first render, so the form can show until then.
  if (info?.isOff)
    return (
      <HeadedDialog title={text(words.title)} width="lg" onClose={closeReportDialog} actions={closing}>
        <p role="status">{text("report.off")}</p>
      </HeadedDialog>
    );
  return (
    <HeadedDialog
      title={text(words.title)}
      width="lg"
      initialFocus={field}
      onClose={closeReportDialog}
      actions={
        <>
          <Button variant="secondary" track="settings.report.cancel" availableReadOnly onClick={cancel}>
            {text("settings.report.cancel")}
          </Button>
          <Button
            variant="primary"
            track="settings.report.send"
            availableReadOnly
            busy={isSending}
            busyLabel={text("settings.report.sending")}
            keepFocusWhileBusy
            disabled={draft.trim() === ""}
            onClick={() => void send()}
          >
            {text("settings.report.send")}
          </Button>
        </>
      }
    >
      <p className="text-pretty text-secondary">{text(words.body)}</p>
      <Field
        kind="textarea"
        label={text(words.what)}
        rows={5}
        maxLength={REPORT_TEXT_LIMIT}
        value={draft}
        onChange={write}
        disabled={isSending}
        availableReadOnly
        ref={field}
      />
      <div className="flex flex-col gap-space-4 text-pretty text-secondary text-small">
        {sender && <p className="wrap-anywhere">{text("report.sentAs", { email: sender })}</p>}
        <p>{text(chat.onChat ? "report.noticeChat" : "report.notice")}</p>
        <ContentsToSend read={readWhole} />
      </div>
      <SendStatus phase={phase} />
    </HeadedDialog>
  );
}

/** Has room for its longest text from the start, so that no button moves under the pointer. */
function SendStatus({ phase }: { readonly phase: Exclude<Phase, "sent"> }) {
  const { text } = useI18n();
  // The type rules out "sent", and each remaining phase but "writing" has to have an entry in
  // STATUS for this lookup to type-check.
  const shown = phase === "writing" ? null : STATUS[phase];
  const isFailure = shown !== null && phase !== "sending";
  // All texts lie invisibly in the same grid cell, which takes the height of the tallest; the real
  // line lies on top of them. The copies are hidden from screen readers, which would otherwise
  // meet every message at once. The real line stays mounted while empty, so that a change of its
  // text can be announced.
  return (
    <div className="grid text-pretty text-small">
      {Object.values(STATUS).map((key) => (
        <p key={key} aria-hidden="true" className="invisible col-start-1 row-start-1">
          {text(key)}
        </p>
      ))}
      <p
        role={isFailure ? "alert" : "status"}
        className={`col-start-1 row-start-1 ${isFailure ? "text-danger" : "text-secondary"}`}
      >
        {shown && text(shown)}
      </p>
    </div>
  );
}

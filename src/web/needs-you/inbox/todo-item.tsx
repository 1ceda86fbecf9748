/*
 * Draws the card of one to-do, which the person can report as done, dismiss with a reason, or take
 * off the list without telling the coworker. While `form` is null the card offers these choices;
 * once a form is open, the field with send and cancel takes their place. The card holds no state
 * of its own: its buttons call the functions of `closing`, and what these write comes back through
 * `useTodoClosing`. `busy` and `delivered` decide what can still be pressed or typed.
 */
import type { MouseEvent } from "react";
import { featureOff } from "../../device/bridge";
import type { I18n } from "../../i18n/use-i18n";
import { chatAtHash, chatHash } from "../../router/hashes";
import { openChatAtTodo } from "../../router/router";
import { Banner } from "../../ui/banner";
import { Button, LINK_BUTTON_CLASSES } from "../../ui/button";
import { ConfirmDialog } from "../../ui/dialog";
import { Field } from "../../ui/field";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import type { TodoRow } from "../todos";
import { ItemMeta } from "./item-meta";
import { type TodoClosing, useTodoClosing } from "./todo-closing";

interface TodoItemProps {
  readonly item: TodoRow;
  readonly i18n: I18n;
  readonly moment: Date;
}

/** Something to do for a coworker: the person says that it is done, or that it won't be. */
export function TodoItem({ item, i18n, moment }: TodoItemProps) {
  const { text } = i18n;
  const { task, agent, project, chat } = item;
  // Draft and progress are looked up by the to-do's id, so a card that is unmounted and drawn
  // again shows the same form, note and files.
  const closing = useTodoClosing(item);
  // `form` is saved with the draft, while `busy` belongs to the running call and falls back to
  // false when nothing is known of the to-do.
  const { form, busy } = closing;
  return (
    <article
      aria-label={task.title}
      className="flex flex-col gap-space-12 rounded-lg border border-subtle bg-surface px-space-16 py-space-14"
    >
      <ItemMeta agent={agent} i18n={i18n} moment={moment} at={Date.parse(task.created_at)}>
        {text("needsYou.item.meta", { agent, project, chat })}
      </ItemMeta>
      <div className="flex flex-col gap-space-4">
        <p className="wrap-anywhere font-semibold">{task.title}</p>
        {task.details !== null && (
          <p className="wrap-anywhere whitespace-pre-wrap text-secondary text-small">{task.details}</p>
        )}
      </div>
      <TodoCloseForm closing={closing} text={text} />
      {closing.failure && (
        <Banner tone="error" icon="triangle-alert" title={text("needsYou.todo.filesFailed", { agent })} />
      )}
      <div className="flex flex-wrap items-center gap-x-space-12 gap-y-space-8">
        {form === null ? (
          <>
            <Button
              variant="primary"
              track="needsYou.todo.markDone"
              disabled={busy}
              onClick={() => closing.open("done")}
            >
              {text("needsYou.todo.markDone")}
            </Button>
            <Button
              variant="secondary"
              track="needsYou.todo.dismiss"
              disabled={busy}
              onClick={() => closing.open("dismiss")}
            >
              {text("needsYou.todo.dismiss")}
            </Button>
          </>
        ) : (
          <>
            <SubmitButton closing={closing} label={text(SEND_LABELS[form], { agent })} />
            <Button
              variant="secondary"
              track="common.cancel"
              disabled={busy || closing.delivered}
              onClick={() => closing.open(null)}
            >
              {text("common.cancel")}
            </Button>
          </>
        )}
        <SourceLink task={task} label={text("needsYou.todo.source", { agent })} />
        {form === null && (
          <Button
            variant="ghost"
            track="needsYou.todo.silentDismiss"
            disabled={busy}
            className="ml-auto phone:ml-0 phone:px-0"
            onClick={() => closing.askSilent(true)}
          >
            {text("needsYou.todo.silentDismiss")}
          </Button>
        )}
      </div>
      <ConfirmDialog
        open={closing.confirmingSilent}
        title={text("needsYou.todo.dismissTitle")}
        body={text("needsYou.todo.dismissBody", { agent })}
        cancelLabel={text("common.cancel")}
        confirmLabel={text("needsYou.todo.dismissConfirm")}
        cancelTrack="common.cancel"
        confirmTrack="needsYou.todo.dismissConfirm"
        busy={busy}
        onCancel={() => closing.askSilent(false)}
        onConfirm={() => void closing.dismissSilently()}
      />
    </article>
  );
}

const SEND_LABELS = { done: "needsYou.todo.sendDone", dismiss: "needsYou.todo.sendDismiss" } as const;

/**
 * Stands outside the form element, so a click doesn't submit that form and has to call `submit`
 * itself. Enter in the field takes the other way, through `onSubmit`. Should both happen, the
 * second call finds `busy` set and returns, so the answer isn't sent twice.
 */
function SubmitButton({ closing, label }: { readonly closing: TodoClosing; readonly label: string }) {
  return (
    <Button
      variant="primary"
      track={closing.form === "done" ? "needsYou.todo.sendDone" : "needsYou.todo.sendDismiss"}
      busy={closing.busy}
      keepFocusWhileBusy
      onClick={() => void closing.submit()}
    >
      {label}
    </Button>
  );
}

/**
 * Gets the `closing` of the card rather than a to-do, so that field, files and send button work on
 * one and the same answer.
 */
interface TodoCloseFormProps {
  readonly closing: TodoClosing;
  readonly text: I18n["text"];
}

/** What the coworker is told with the answer. */
function TodoCloseForm({ closing, text }: TodoCloseFormProps) {
  // `delivered` means that the coworker has the answer and only the removal failed. Note and files
  // are locked then, since another submit just removes the to-do and a change would reach nobody.
  // The paths can serve as list keys because `addFiles` merges them through a Set.
  const { form, note, files, busy, delivered } = closing;
  if (form === null) return null;
  // `focusOnce` is defined outside the component and so stays the same function from render to
  // render. An arrow written here would be a new ref each time, and React would call it again,
  // pulling the focus back to the field.
  return (
    <form
      className="flex flex-col items-start gap-space-10"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void closing.submit();
      }}
    >
      <div className="w-full">
        <Field
          kind="input"
          ref={focusOnce}
          label={text(form === "done" ? "needsYou.todo.note" : "needsYou.todo.reason")}
          value={note}
          disabled={delivered}
          autoComplete="off"
          onChange={closing.setNote}
        />
      </div>
      {form === "done" && files.length > 0 && (
        <ul aria-label={text("needsYou.todo.files")} className="flex flex-col gap-space-4 text-small">
          {files.map((path) => (
            <li key={path} className="flex gap-space-8">
              <span className="flex h-lh items-center text-secondary">
                <Icon name="file" size={14} />
              </span>
              <span className="wrap-anywhere min-w-0">{path}</span>
            </li>
          ))}
        </ul>
      )}
      {form === "done" && !featureOff("nativePicker") && (
        <Button
          variant="secondary"
          track="needsYou.todo.addFiles"
          disabled={busy || delivered}
          onClick={() => void closing.addFiles()}
        >
          {text("needsYou.todo.addFiles")}
        </Button>
      )}
    </form>
  );
}

/** The form opens on the person's wish, who then types. */
const focusOnce = (field: HTMLInputElement | null) => field?.focus();

/** Leads to the place in the chat where the coworker asked. */
function SourceLink({ task, label }: { readonly task: TodoRow["task"]; readonly label: string }) {
  // `after_seq` is the place in the chat that the link leads to; 0 means that there is none, and
  // the link opens the chat as such.
  const { session_id, after_seq } = task;
  // With `after_seq` 0 the address is that of the chat, with 12 it is that of place 12 in it.
  const href = after_seq === 0 ? chatHash(session_id) : chatAtHash(session_id, after_seq);
  const openThere = (event: MouseEvent) => {
    // Clicks with another button or with a modifier key are left to the browser, so that opening
    // the link in a new tab or window still works.
    const isPlain = event.button === 0 && !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey);
    // A link without a place needs no more than its address, and a click that someone has handled
    // already isn't handled twice.
    if (after_seq === 0 || event.defaultPrevented || !isPlain) return;
    // Has to come along with `openChatAtTodo`, or the browser would follow the address as well.
    event.preventDefault();
    openChatAtTodo(href);
  };
  return (
    <NavLink href={href} track="needsYou.todo.source" className={LINK_BUTTON_CLASSES} onClick={openThere}>
      {label}
    </NavLink>
  );
}

import { continueErrorCopy } from "../../chat/notices/command-error";
import { pickDocuments } from "../../runtime/folders";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset, onRecordGone } from "../../stores/lifecycle";
import { dismissToast, showErrorToast } from "../../ui/toasts";
import type { TodoRow } from "../todos";
import { answerTodo, type TodoAnswerDeps, todoAnswerDeps } from "./todo-answer";

/** How far the person is with a to-do. It outlives the card, so that nothing typed is lost or said twice. */
export interface TodoClosingState {
  readonly form: "done" | "dismiss" | null;
  /** The note, or the reason for a dismissal. */
  readonly note: string;
  /** The paths of what goes with it. */
  readonly files: readonly string[];
  readonly busy: boolean;
  readonly failure: "files" | null;
  /** The coworker has been told, and the to-do only has to go. */
  readonly delivered: boolean;
  readonly confirmingSilent: boolean;
  /** Of the message that was tried last. */
  readonly messageKey: string | null;
  /** The toast of the last failure. */
  readonly toast: number | null;
}

const START: TodoClosingState = {
  form: null,
  note: "",
  files: [],
  busy: false,
  failure: null,
  delivered: false,
  confirmingSilent: false,
  messageKey: null,
  toast: null,
};

export const todoClosings = createKeyedStore<TodoClosingState>();
onAppDataReset(todoClosings.clear);
onRecordGone((table, id) => {
  if (table === "user_tasks") forget(id);
});

const stateOf = (id: string): TodoClosingState => todoClosings.get(id) ?? START;

function clearToast(id: string): void {
  const { toast } = stateOf(id);
  if (toast !== null) dismissToast(toast);
}

/** The to-do is gone, and with it what was told of it. */
function forget(id: string): void {
  clearToast(id);
  todoClosings.set(id, undefined);
}

export function todoFailureToast(agent: string, code: string | null, retry: () => void): number {
  if (code === null)
    return showErrorToast(
      { key: "needsYou.todo.saveFailedTitle" },
      { detail: { key: "needsYou.todo.saveFailed", values: { agent } }, retry },
    );
  const { detail } = continueErrorCopy(code, agent);
  return showErrorToast(
    { key: "needsYou.todo.notSent", values: { agent } },
    { detail, report: { code }, retry },
  );
}

interface TodoClosingDeps extends TodoAnswerDeps {
  readonly pick: typeof pickDocuments;
}
const DEPS: TodoClosingDeps = { ...todoAnswerDeps, pick: pickDocuments };

/** What the person can do with the to-do. Each step reads how far they are by then, also one that a toast offers later. */
export function todoClosing({ id, task, agent }: TodoRow, deps: TodoClosingDeps = DEPS) {
  const set = (change: Partial<TodoClosingState>) => todoClosings.set(id, { ...stateOf(id), ...change });

  async function submit(): Promise<void> {
    const { form, note, files, busy, delivered, messageKey: earlierKey } = stateOf(id);
    if (form === null || busy) return;
    set({ busy: true, failure: null });
    const answer =
      form === "done" ? ({ kind: form, note, files } as const) : ({ kind: form, reason: note } as const);
    const keep = (messageKey: string) => set({ messageKey });
    const result = delivered
      ? { ok: await deps.remove(id), error: { code: "save" } }
      : await answerTodo(id, task, answer, { earlierKey, keep }, deps);
    if (result.ok) return forget(id);
    clearToast(id);
    const isDelivered = result.error.code === "save";
    const toast = todoFailureToast(agent, isDelivered ? null : result.error.code, () => void submit());
    set({ busy: false, delivered: isDelivered, toast });
  }

  async function dismissSilently(): Promise<void> {
    if (stateOf(id).busy) return;
    set({ busy: true });
    const isRemoved = await deps.remove(id);
    if (isRemoved) return forget(id);
    clearToast(id);
    const retry = () => void dismissSilently();
    const toast = showErrorToast({ key: "needsYou.todo.saveFailedTitle" }, { retry });
    set({ busy: false, confirmingSilent: false, toast });
  }

  return {
    open(form: TodoClosingState["form"]): void {
      clearToast(id);
      set({ ...START, form });
    },
    /** What is on its way stays as it is; the field keeps the keyboard in case that it fails. */
    setNote: (note: string) => set(stateOf(id).busy ? {} : { note }),
    async addFiles(): Promise<void> {
      const picked = await deps.pick();
      if (!picked.ok) return set({ failure: "files" });
      const paths = picked.documents.map(({ path }) => path);
      set({ failure: null, files: [...new Set([...stateOf(id).files, ...paths])] });
    },
    submit,
    askSilent: (confirmingSilent: boolean) => set({ confirmingSilent }),
    dismissSilently,
  };
}

export function useTodoClosing(item: TodoRow): TodoClosing {
  return { ...(useKeyedStore(todoClosings, item.id) ?? START), ...todoClosing(item) };
}

export type TodoClosing = TodoClosingState & ReturnType<typeof todoClosing>;

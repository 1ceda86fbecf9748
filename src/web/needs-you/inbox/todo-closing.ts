import { continueErrorCopy } from "../../chat/notices/command-error";
import { pickDocuments } from "../../runtime/folders";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset, onRecordGone } from "../../stores/lifecycle";
import { dismissToastsByKey, showErrorToast } from "../../ui/toasts";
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
};

export const todoClosings = createKeyedStore<TodoClosingState>();
onAppDataReset(todoClosings.clear);
onRecordGone((_table, id) => forget(id));

const stateOf = (id: string): TodoClosingState => todoClosings.get(id) ?? START;

const toastKey = (id: string) => `todo:${id}`;

/** The to-do is gone, and with it what was told of it. */
function forget(id: string): void {
  dismissToastsByKey(toastKey(id));
  todoClosings.set(id, undefined);
}

interface TodoClosingDeps extends TodoAnswerDeps {
  readonly pick: typeof pickDocuments;
}
const DEPS: TodoClosingDeps = { ...todoAnswerDeps, pick: pickDocuments };

/** What the person can do with the to-do. Each step reads how far they are by then, also one that a toast offers later. */
export function todoClosing({ id, task, agent }: TodoRow, deps: TodoClosingDeps = DEPS) {
  const set = (change: Partial<TodoClosingState>) => todoClosings.set(id, { ...stateOf(id), ...change });
  const key = toastKey(id);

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
    const { code } = result.error;
    const isDelivered = code === "save";
    const retry = () => void submit();
    if (isDelivered)
      showErrorToast(
        { key: "needsYou.todo.saveFailedTitle" },
        { key, detail: { key: "needsYou.todo.saveFailed", values: { agent } }, retry },
      );
    else
      showErrorToast(
        { key: "needsYou.todo.notSent", values: { agent } },
        { key, detail: continueErrorCopy(code, agent).detail, report: { code }, retry },
      );
    set({ busy: false, delivered: isDelivered });
  }

  async function dismissSilently(): Promise<void> {
    if (stateOf(id).busy) return;
    set({ busy: true });
    const isRemoved = await deps.remove(id);
    if (isRemoved) return forget(id);
    showErrorToast({ key: "needsYou.todo.saveFailedTitle" }, { key, retry: () => void dismissSilently() });
    set({ busy: false, confirmingSilent: false });
  }

  return {
    open(form: TodoClosingState["form"]): void {
      dismissToastsByKey(key);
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

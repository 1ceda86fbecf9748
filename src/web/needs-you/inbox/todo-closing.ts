import { z } from "zod";
import { continueErrorCopy } from "../../chat/notices/command-error";
import { pickDocuments } from "../../runtime/folders";
import { type Form, formDraft, useFormDraft } from "../../stores/form-draft";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset, onRecordGone } from "../../stores/lifecycle";
import { dismissToastsByKey, showErrorToast } from "../../ui/toasts";
import type { TodoRow } from "../todos";
import { answerTodo, type TodoAnswerDeps, todoAnswerDeps } from "./todo-answer";

/** What the person has to say about a to-do, and how far that has come. */
const TodoReplySchema = z.object({
  form: z.enum(["done", "dismiss"]).nullable(),
  /** The note, or the reason for a dismissal. */
  note: z.string(),
  /** The paths of what goes with it. */
  files: z.array(z.string()),
  /** The message that was tried last. */
  tried: z.object({ key: z.string(), text: z.string() }).nullable(),
  /** The coworker has been told, and the to-do only has to go. */
  delivered: z.boolean(),
});
type TodoReply = Readonly<z.infer<typeof TodoReplySchema>>;

const TODO_REPLY: Form<TodoReply> = {
  name: "todo",
  schema: TodoReplySchema,
  start: { form: null, note: "", files: [], tried: null, delivered: false },
};

/** What is going on with a to-do. It outlives the card, so that nothing is said twice. */
interface TodoProgress {
  readonly busy: boolean;
  readonly failure: "files" | null;
  readonly confirmingSilent: boolean;
}
const IDLE: TodoProgress = { busy: false, failure: null, confirmingSilent: false };

const progress = createKeyedStore<TodoProgress>();
onAppDataReset(progress.clear);
onRecordGone((_table, id) => forget(id));

const toastKey = (id: string) => `todo:${id}`;

/** The to-do is gone, and with it what was told of it. */
function forget(id: string): void {
  dismissToastsByKey(toastKey(id));
  progress.set(id, undefined);
}

interface TodoClosingDeps extends TodoAnswerDeps {
  readonly pick: typeof pickDocuments;
}
const DEPS: TodoClosingDeps = { ...todoAnswerDeps, pick: pickDocuments };

/** What the person can do with the to-do. Each step reads how far they are by then, also one that a toast offers later. */
export function todoClosing({ id, task, agent }: TodoRow, deps: TodoClosingDeps = DEPS) {
  const answer = formDraft(TODO_REPLY, id);
  const write = (change: Partial<TodoReply>) => answer.set((now) => ({ ...now, ...change }));
  const now = () => progress.get(id) ?? IDLE;
  const step = (change: Partial<TodoProgress>) => progress.set(id, { ...now(), ...change });
  const key = toastKey(id);

  async function submit(): Promise<void> {
    const { form, note, files, tried, delivered } = answer.get();
    if (form === null || now().busy) return;
    step({ busy: true, failure: null });
    const said =
      form === "done" ? ({ kind: form, note, files } as const) : ({ kind: form, reason: note } as const);
    const result = delivered
      ? { ok: await deps.remove(id), error: { code: "save" } }
      : await answerTodo(id, task, said, { tried, keep: (message) => write({ tried: message }) }, deps);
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
    step({ busy: false });
    write({ delivered: isDelivered });
  }

  async function dismissSilently(): Promise<void> {
    if (now().busy) return;
    step({ busy: true });
    const isRemoved = await deps.remove(id);
    if (isRemoved) return forget(id);
    showErrorToast({ key: "needsYou.todo.saveFailedTitle" }, { key, retry: () => void dismissSilently() });
    step({ busy: false, confirmingSilent: false });
  }

  return {
    open(form: TodoReply["form"]): void {
      dismissToastsByKey(key);
      progress.set(id, undefined);
      answer.set({ ...TODO_REPLY.start, form });
    },
    /** What is on its way stays as it is; the field keeps the keyboard in case that it fails. */
    setNote: (note: string) => write(now().busy ? {} : { note }),
    async addFiles(): Promise<void> {
      const picked = await deps.pick();
      step({ failure: picked.ok ? null : "files" });
      if (!picked.ok) return;
      const paths = picked.documents.map(({ path }) => path);
      write({ files: [...new Set([...answer.get().files, ...paths])] });
    },
    submit,
    askSilent: (confirmingSilent: boolean) => step({ confirmingSilent }),
    dismissSilently,
  };
}

export function useTodoClosing(item: TodoRow): TodoClosing {
  const [answer] = useFormDraft(TODO_REPLY, item.id);
  return { ...(useKeyedStore(progress, item.id) ?? IDLE), ...answer, ...todoClosing(item) };
}

export type TodoClosing = TodoProgress & TodoReply & ReturnType<typeof todoClosing>;

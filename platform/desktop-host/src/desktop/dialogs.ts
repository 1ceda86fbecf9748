import type { HostDialogs, OpenResult } from "../../../../src/main/host";
import type { DialogState } from "../control/control-protocol";
import type { Desk } from "./desk";

export interface Dialogs extends HostDialogs {
  /** Presses a button, by its place or its label; without an id of the oldest message. */
  answerMessage(button: number | string, id?: number): void;
  /** Chooses paths, none of them to cancel; without an id in the oldest open dialog. */
  answerOpen(paths: readonly string[], id?: number): void;
  /** Closes a dialog without a choice, if it is still open. */
  cancel(id: number): void;
}

export function createDialogs(desk: Desk): Dialogs {
  const answers = new Map<number, (answer: never) => void>();
  let lastId = 0;

  const show = <Answer>(describe: (id: number) => DialogState): { id: number; answer: Promise<Answer> } => {
    lastId += 1;
    const id = lastId;
    const answer = new Promise<Answer>((resolve) => answers.set(id, resolve));
    desk.change({ dialogs: [...desk.read().dialogs, describe(id)] });
    return { id, answer };
  };

  const close = (id: number, answer: unknown) => {
    const resolve = answers.get(id);
    answers.delete(id);
    desk.change({ dialogs: desk.read().dialogs.filter((dialog) => dialog.id !== id) });
    resolve?.(answer as never);
  };

  const find = <Kind extends DialogState["kind"]>(kind: Kind, id?: number) => {
    const found = desk
      .read()
      .dialogs.find((dialog) => dialog.kind === kind && (id === undefined || dialog.id === id));
    if (!found) throw new Error(`There is no such ${kind} dialog`);
    return found as Extract<DialogState, { kind: Kind }>;
  };

  const cancel = (id: number) => {
    const dialog = desk.read().dialogs.find((entry) => entry.id === id);
    if (dialog?.kind === "message") close(id, { button: dialog.cancelButton ?? 0 });
    else if (dialog) close(id, { cancelled: true, paths: [] });
  };

  return {
    async showMessage(_window, { signal, ...options }) {
      const { id, answer } = show<{ button: number }>((given) => ({
        id: given,
        kind: "message",
        ...options,
      }));
      const abort = () => cancel(id);
      if (signal?.aborted) abort();
      signal?.addEventListener("abort", abort, { once: true });
      const result = await answer;
      signal?.removeEventListener("abort", abort);
      return result;
    },
    showOpen: (_window, options) => show<OpenResult>((id) => ({ id, kind: "open", ...options })).answer,
    answerMessage(button, wanted) {
      const { id, buttons } = find("message", wanted);
      const index = typeof button === "number" ? button : buttons.indexOf(button);
      if (!buttons[index]) throw new Error(`The message has no button ${button}: ${buttons.join(", ")}`);
      close(id, { button: index });
    },
    answerOpen: (paths, id) => close(find("open", id).id, { cancelled: paths.length === 0, paths }),
    cancel,
  };
}

import { type ReactNode, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { renameRecord } from "../stores/record-write";
import { HeadedDialog, SaveActions } from "../ui/dialog";
import { Field } from "../ui/field";
import type { MenuEntry } from "../ui/menu-items";

const TITLES = { coworkers: "coworker.rename.title", projects: "project.rename.title" } as const;

interface RenamedRecord {
  readonly table: keyof typeof TITLES;
  readonly id: string;
  readonly name: string;
}

interface RenameRecordDialogProps extends RenamedRecord {
  readonly onClose: () => void;
}

export function RenameRecordDialog({ table, id, name, onClose }: RenameRecordDialogProps) {
  const { text } = useI18n();
  const [written, setWritten] = useState(name);
  const [state, setState] = useState<"writing" | "missing" | "saving" | "failed">("writing");
  const field = useRef<HTMLInputElement>(null);
  const isSaving = state === "saving";
  async function save() {
    const next = written.trim();
    if (isSaving) return;
    if (next === "") return setState("missing");
    setState("saving");
    if (await renameRecord(table, id, next)) onClose();
    else setState("failed");
  }
  const cancel = () => {
    if (!isSaving) onClose();
  };
  const error = { missing: "coworkers.form.nameRequired", failed: "common.renameSaveFailed" } as const;
  return (
    <HeadedDialog
      title={text(TITLES[table])}
      initialFocus={field}
      onClose={cancel}
      actions={<SaveActions isSaving={isSaving} onCancel={cancel} onSave={() => void save()} />}
    >
      <form
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <Field
          kind="input"
          ref={field}
          label={text("coworkers.form.name")}
          value={written}
          error={state === "missing" || state === "failed" ? text(error[state]) : null}
          errorRole="alert"
          autoComplete="off"
          onChange={(value) => {
            setWritten(value);
            if (!isSaving) setState("writing");
          }}
        />
      </form>
    </HeadedDialog>
  );
}

/** The menu's entry that renames a coworker or project, and the dialog it opens. */
export function useRenameItem(
  table: RenamedRecord["table"],
  id: string,
  name: string,
): { readonly item: MenuEntry; readonly dialog: ReactNode } {
  const { text } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  return {
    item: {
      label: text("chat.menu.rename"),
      track: "chat.menu.rename",
      icon: "pencil",
      onSelect: () => setIsOpen(true),
    },
    dialog: isOpen && (
      <RenameRecordDialog table={table} id={id} name={name} onClose={() => setIsOpen(false)} />
    ),
  };
}

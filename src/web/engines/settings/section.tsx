/*
 * Lists the person's AI apps in the settings and offers the others in a dialog. One set of rows is
 * split by isAdded: one part fills the list, the other the row that opens the dialog. Opening it
 * stores the ids on offer, and this set both keeps the dialog open and shows when one of them has
 * been added, at which point the dialog closes by itself. The list and the dialog run their
 * actions through the same object.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import { useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { BaseButton } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { SettingsDialog } from "../../ui/settings-dialog";
import { type EngineActions, useEngineActions } from "../actions/account-actions";
import { chooseOnceAdded, useEngineSettings } from "../actions/choice";
import { useEngineLooks } from "../apps/watch";
import { EngineIcon } from "../list/icon";
import { EngineList, SlowCheckNotes } from "../list/list";
import type { EngineStatusRow } from "../status/rows";

/** Where apps don't belong to accounts, one that is there counts as added. */
const isAdded = ({ added, installed, status }: EngineStatusRow): boolean =>
  added ?? (installed || status !== "notInstalled");

/** The person's AI apps, and the way to further ones. */
export function EnginesSettings() {
  const { text } = useI18n();
  const { rows, chosen, memoryDelay } = useEngineSettings();
  const actions = useEngineActions();
  /** The apps that could be added when the dialog was opened; null while it is closed. */
  const [offered, setOffered] = useState<ReadonlySet<EngineId> | null>(null);
  useEngineLooks("");
  // What the person opened it for is done, be it by an install, a sign-in or a look at what they did elsewhere.
  if (offered && rows.some(({ id, added }) => added === true && offered.has(id))) setOffered(null);
  // A plain true or false in added decides alone, so an app with false is left out even when
  // installed. Without a value, a row that isn't installed and has the status notInstalled goes to
  // the others, and one with another status comes here.
  const added = rows.filter(isAdded);
  // When this is empty, the row that opens the dialog isn't shown.
  const others = rows.filter((row) => !isAdded(row));
  return (
    <section id="ai-engines" aria-labelledby="ai-engines-title" className="flex flex-col gap-space-8">
      <h2 id="ai-engines-title" className="font-semibold text-secondary text-small">
        {text("engines.title")}
      </h2>
      <SlowCheckNotes rows={added} />
      {memoryDelay && (
        <p role="status" className="text-secondary text-small">
          {text("engines.discovery.memoryDelay")}
        </p>
      )}
      <EngineList mode="engines" rows={added} chosen={chosen} onAction={actions.run}>
        {others.length > 0 && (
          <AddRow rows={others} onClick={() => setOffered(new Set(others.map(({ id }) => id)))} />
        )}
      </EngineList>
      {offered && (
        <AddEngineDialog
          rows={rows.filter((row) => row.added !== true && (!isAdded(row) || offered.has(row.id)))}
          chosen={chosen}
          pending={actions.pending}
          onAction={(engine, action) => {
            // Only actions from the dialog pass through here; the list of added apps calls run
            // directly and leaves the choice alone.
            chooseOnceAdded(engine);
            actions.run(engine, action);
          }}
          onClose={() => setOffered(null)}
        />
      )}
    </section>
  );
}

interface AddRowProps {
  /**
   * Holds at least one app, as the section leaves the row out otherwise.
   */
  readonly rows: readonly EngineStatusRow[];
  readonly onClick: () => void;
}

/**
 * Stacks the icons of the first three apps but names them all: five apps give three icons and five
 * names. The icons are hidden from screen readers, which get the names from the text.
 */
function AddRow({ rows, onClick }: AddRowProps) {
  const { text } = useI18n();
  return (
    <li>
      <BaseButton
        track="engines.add"
        haspopup="dialog"
        onClick={onClick}
        className="flex min-h-row w-full items-center gap-space-12 px-space-14 py-space-12 text-left hover:bg-raised focus-visible:-outline-offset-2"
      >
        <span aria-hidden="true" className="flex shrink-0 -space-x-space-12">
          {rows.slice(0, 3).map(({ id }) => (
            <span
              key={id}
              className="flex size-control items-center justify-center rounded-full border border-subtle bg-raised"
            >
              <EngineIcon engine={id} size={16} />
            </span>
          ))}
        </span>
        <span className="flex min-w-0 flex-1 flex-col gap-space-2">
          <span className="font-semibold">{text("engines.add")}</span>
          <span className="wrap-anywhere text-secondary text-small">
            {rows.map(({ name }) => name).join(", ")}
          </span>
        </span>
        <Icon name="chevron-right" className="text-secondary" />
      </BaseButton>
    </li>
  );
}

interface AddEngineDialogProps {
  /**
   * The apps still to be added, and those on offer at the opening that now count as added only
   * because they are installed. Without the second group, an app whose added has no value would
   * drop out right after its install.
   */
  readonly rows: readonly EngineStatusRow[];
  readonly chosen: ReadonlySet<EngineId>;
  readonly pending: EngineActions["pending"];
  /**
   * The action's type is taken from run itself, so the two can't drift apart.
   */
  readonly onAction: (engine: EngineId, action: Parameters<EngineActions["run"]>[1]) => void;
  readonly onClose: () => void;
}

/** Installs apps, signs in to them and adds them to the account. */
export function AddEngineDialog({ onClose, ...list }: AddEngineDialogProps) {
  // Everything but onClose goes on to EngineList, so a prop added to the interface ends up there
  // too.
  const { text } = useI18n();
  return (
    <SettingsDialog title={text("engines.add")} width="wide" onClose={onClose}>
      <EngineList mode="add" {...list} />
    </SettingsDialog>
  );
}

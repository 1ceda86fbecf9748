/*
 * Lets a person choose which connectors of their AI apps to bring in, and imports the chosen ones
 * batch by batch. The dialog keeps its own list and selection, both starting with everything that
 * was found. Adding sends the selected ids and gets back the set that is there now; those leave
 * the list, while the rest stay selected under a line that asks to try again. Once nothing that
 * was asked for is left, the parent is told that the review is done.
 */
import { FOUND_IMPORT_BATCH, type FoundConnector } from "@mivo/shared/connectors/store";
import { useRef, useState } from "react";
import { aiAppName } from "../../engines/apps/names";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { Checkbox } from "../../ui/choice";
import { AlertLine, HeadedDialog } from "../../ui/dialog";
import { Icon } from "../../ui/icon";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import type { ConnectorClient } from "../client";
import { ConnectorIcon } from "../display";
import { connectorName } from "../names";
import { needsProjectFolder } from "./found";

/** Brings the connectors in and gives those that are there now. What fails ends it, so that the rest can be tried again. */
export async function importFoundConnectors(
  { importFound }: Pick<ConnectorClient, "importFound">,
  accountVersion: number,
  ids: readonly string[],
): Promise<ReadonlySet<string>> {
  const there = new Set<string>();
  // With 300 ids and a batch of 256 this asks for ids 0 to 255, then for 256 to 299; slice cuts
  // the last batch short by itself.
  for (let start = 0; start < ids.length; start += FOUND_IMPORT_BATCH) {
    const results = await importFound(accountVersion, ids.slice(start, start + FOUND_IMPORT_BATCH));
    // A null answer stops the loop, but what earlier batches brought in still counts. Later
    // batches are not asked for and so end up among those left over.
    if (!results) break;
    // A connector that exists already is as good as imported: counting it keeps a second try from
    // offering it again. Other statuses stay out of the set.
    for (const { id, status } of results) if (status === "imported" || status === "exists") there.add(id);
  }
  return there;
}

interface FoundConnectorsReviewProps {
  readonly found: readonly FoundConnector[];
  readonly client: Pick<ConnectorClient, "importFound">;
  readonly accountVersion: number;
  readonly onClose: () => void;
  /** Some are in Mivo now. */
  readonly onChange: () => void;
  /** All that the person wanted are. */
  readonly onReviewed: () => void;
}

/** The connectors of the person's AI apps, to choose from. */
export function FoundConnectorsReview(props: FoundConnectorsReviewProps) {
  const { client, accountVersion, onClose, onChange, onReviewed } = props;
  const { text } = useI18n();
  // The prop only gives the starting list. After that the dialog shortens its own copy, so a
  // parent that reads again on a change does not pull rows from under the person.
  const [items, setItems] = useState(props.found);
  const [selected, setSelected] = useState<ReadonlySet<string>>(() => new Set(items.map(({ id }) => id)));
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  const first = useRef<HTMLInputElement>(null);

  function select(id: string, isSelected: boolean): void {
    // React compares state by identity, so the set is copied; changing the old one in place would
    // not redraw the checkboxes.
    const next = new Set(selected);
    if (isSelected) next.add(id);
    else next.delete(id);
    setSelected(next);
  }

  async function add(): Promise<void> {
    setBusy(true);
    setFailed(false);
    // Going through the items sends the ids in the order of the list, not in the order they were
    // ticked.
    const ids = items.map(({ id }) => id).filter((id) => selected.has(id));
    const there = await importFoundConnectors(client, accountVersion, ids);
    // This comes before the check for leftovers, so the parent hears of a partial success too.
    if (there.size > 0) onChange();
    const left = ids.filter((id) => !there.has(id));
    // Busy stays on along this path, so the buttons cannot start a second import while the parent
    // takes over.
    if (left.length === 0) return onReviewed();
    // Rows that were not ticked stay as well, since only ids that were asked for can be in the
    // set. Of three rows with two ticked and one of those failing, two remain and only the failed
    // one is ticked.
    setItems(items.filter(({ id }) => !there.has(id)));
    setSelected(new Set(left));
    setFailed(true);
    setBusy(false);
  }

  return (
    <HeadedDialog
      title={text("connectors.found.title")}
      width="wide"
      initialFocus={first}
      onClose={() => {
        // The dialog's own way of closing has no disabled state, so it is ignored here while an
        // import runs.
        if (!busy) onClose();
      }}
      actions={
        <>
          <Button variant="secondary" track="connectors.found.later" disabled={busy} onClick={onClose}>
            {text("connectors.found.later")}
          </Button>
          <Button
            variant="primary"
            track="connectors.found.add"
            busy={busy}
            disabled={selected.size === 0}
            onClick={() => void add()}
          >
            {text("connectors.found.add", { count: selected.size })}
          </Button>
        </>
      }
    >
      <p className="text-pretty text-secondary">{text("connectors.found.body")}</p>
      <ul className={`${LIST_CARD_CLASSES} overflow-hidden`}>
        {items.map((item, index) => (
          <li key={item.id}>
            <Checkbox
              ref={index === 0 ? first : undefined}
              track="connectors.found.review"
              checked={selected.has(item.id)}
              disabled={busy}
              onChange={(isSelected) => select(item.id, isSelected)}
              className="px-space-14 py-space-12 hover:bg-raised"
            >
              <FoundConnectorLine item={item} />
            </Checkbox>
          </li>
        ))}
      </ul>
      {failed && <AlertLine>{text("chat.continuation.retry")}</AlertLine>}
    </HeadedDialog>
  );
}

function FoundConnectorLine({ item }: { readonly item: FoundConnector }) {
  const i18n = useI18n();
  const { text, formatList } = i18n;
  // An app that has the same connector in two projects gives two sources but is named once.
  const apps = [...new Set(item.sources.map(({ app }) => aiAppName(app)))];
  return (
    <span className="flex gap-space-12">
      <ConnectorIcon definition={item.definition} />
      <span className="flex min-w-0 flex-1 flex-col gap-space-2">
        <span className="wrap-anywhere font-semibold text-body text-primary">
          {connectorName({ entry: item }, text)}
        </span>
        <span className="text-secondary">{text("connectors.found.from", { apps: formatList(apps) })}</span>
        {foundNotes(item, i18n).map((note) => (
          <InfoNote key={note} text={note} />
        ))}
      </span>
    </span>
  );
}

/** What will be different in Mivo. */
function foundNotes(item: FoundConnector, { text, formatList }: I18n): readonly string[] {
  const { sign_in, sign_in_unknown, flagged_keys, ignored = [] } = item;
  // The row uses the text of a note as its React key, so no two notes of one item may read the
  // same.
  const notes: string[] = [];
  // Not knowing about the sign-in goes before the sign-in itself, so an item gets at most one of
  // these two notes.
  if (sign_in_unknown) notes.push(text("connectors.found.signInUnknown"));
  else if (sign_in) notes.push(text("connectors.found.signIn"));
  if (flagged_keys.length > 0) notes.push(text("connectors.found.keyInCommand"));
  if (needsProjectFolder(item)) notes.push(text("connectors.found.specificFolder"));
  if (ignored.length > 0)
    notes.push(text("connectors.found.ignoredSettings", { settings: formatList(ignored) }));
  return notes;
}

const InfoNote = ({ text }: { readonly text: string }) => (
  <span className="flex gap-space-6 text-caption text-secondary">
    <span className="flex h-lh items-center">
      <Icon name="info" size={12} />
    </span>
    <span className="wrap-anywhere min-w-0">{text}</span>
  </span>
);

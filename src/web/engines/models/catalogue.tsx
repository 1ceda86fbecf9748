/*
 * Lists the models of several apps together, with a search, a filter for those switched on, and
 * switches that move before their change is saved. `useModelSwitches` lays the change under way
 * over the stored entries, and the list, the counts and the banner are computed from the result.
 * `modelListItems` turns entries and filter into list items, while apps without data or with an
 * error get a `ModelCatalogueStatus` that can load again. Changes go through `save`, one at a
 * time, and a failed one is kept for another try.
 */
import { useDeferredValue, useId, useMemo, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { setDisabledModels } from "../../stores/models";
import { answerWhile, currentOwner, type OwnerKey, useOwnerKey } from "../../stores/owner-key";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { Checkbox } from "../../ui/choice";
import { AlertLine } from "../../ui/dialog";
import { SearchField } from "../../ui/field";
import { LoadingLine } from "../../ui/loading-line";
import { allModelsOff } from "../status/words";
import type { ModelEntries, ModelEntry } from "./entries";
import { disabledAfter, type ModelChange, type ModelFilter, modelListItems } from "./items";
import { VirtualModelList } from "./list";
import { setModelPicks } from "./reads";
import { ModelCatalogueStatus } from "./status";

const NO_FILTER: ModelFilter = { query: "", onOnly: false };

/** The models of AI apps, each of which can be switched off for chats. */
export function ModelCatalogue({ entries: stored, reload }: ModelEntries) {
  const { text } = useI18n();
  const headingId = useId();
  const [filter, setFilter] = useState(NO_FILTER);
  // From here on `entries` has the switches as the person set them; `stored` is what has been
  // saved.
  const { entries, saving, failed, save } = useModelSwitches(stored);
  // The field shows `filter` at once and the list follows with the deferred value, so typing does
  // not wait for a long list.
  const shown = useDeferredValue(filter);
  const items = useMemo(() => modelListItems(entries, shown), [entries, shown]);
  const loaded = entries.flatMap(({ data }) => data ?? []);
  const count = loaded.reduce((sum, { catalogue }) => sum + catalogue.models.length, 0);
  // Each entry with data adds one item, so 2 loaded of 3 apps gives false and holds back the texts
  // for an empty list. No apps at all counts as loaded.
  const isLoaded = loaded.length === entries.length;
  // Finds the first such app only. The check of the length keeps an app with an empty catalogue
  // from being announced as switched off.
  const switchedOff = entries.find(
    ({ data }) => data?.catalogue.models.length && allModelsOff({}, data.catalogue.models, data.disabled),
  );
  const checking = entries.find((entry) => entry.checking);
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-space-12">
      <div className="flex flex-col gap-space-2">
        <h2 id={headingId} className="font-strong text-subheading">
          {text("engines.details.modelsHeading")}
        </h2>
        <p className="text-pretty text-secondary text-small">{text("engines.models.description")}</p>
      </div>
      {switchedOff && (
        <Banner tone="neutral" icon="info" title={text("engines.models.allOff", { app: switchedOff.name })} />
      )}
      <div className="flex flex-wrap items-center gap-x-space-16 gap-y-space-8">
        <div className="flex min-w-0 flex-1 basis-aside">
          <SearchField
            label={
              loaded.length === 0
                ? text("engines.details.modelsSearchPending")
                : text("engines.models.search", { models: count, apps: entries.length })
            }
            value={filter.query}
            clearOnEscape
            full
            onChange={(query) => setFilter({ ...filter, query })}
          />
        </div>
        <Checkbox
          checked={filter.onOnly}
          track="engines.details.onOnly"
          onChange={(onOnly) => setFilter({ ...filter, onOnly })}
        >
          {text("engines.details.onOnly")}
        </Checkbox>
      </div>
      {checking && (
        <LoadingLine role="status">{text("engines.status.checking", { app: checking.name })}</LoadingLine>
      )}
      <div
        aria-busy={!isLoaded || saving !== null || checking !== undefined}
        className="flex flex-col gap-space-12"
      >
        {items.length > 0 && (
          <VirtualModelList items={items} saving={saving} onChange={(change) => void save(change)} />
        )}
        {entries
          .filter(({ data, error }) => !data || error)
          .map((entry) => (
            <ModelCatalogueStatus key={entry.id} entry={entry} onRetry={reload} />
          ))}
        {isLoaded && items.length === 0 && (
          <div className="flex flex-wrap items-center gap-space-12 text-secondary text-small">
            <p role="status">{text(count === 0 ? "engines.models.empty" : "engines.models.noMatches")}</p>
            {count > 0 && (
              <Button
                variant="secondary"
                size="sm"
                track="engines.models.clearFilters"
                onClick={() => setFilter(NO_FILTER)}
              >
                {text("engines.models.clearFilters")}
              </Button>
            )}
          </div>
        )}
      </div>
      {failed && (
        <div className="flex flex-wrap items-center gap-space-12">
          <AlertLine>{text("engines.models.saveFailed")}</AlertLine>
          <Button variant="secondary" size="sm" track="common.tryAgain" onClick={() => void save(failed)}>
            {text("common.tryAgain")}
          </Button>
        </div>
      )}
    </section>
  );
}

interface ModelSwitches {
  /** As they will be once the change under way is saved. */
  readonly entries: readonly ModelEntry[];
  readonly saving: ModelChange | null;
  /**
   * Kept so that the same change can be sent again; the next `save` that goes ahead replaces it.
   */
  readonly failed: ModelChange | null;
  /**
   * Does nothing while another change is being saved, while the app's models are not loaded, or
   * without a client.
   */
  readonly save: (change: ModelChange) => Promise<void>;
}

interface Save {
  readonly owner: OwnerKey;
  readonly change: ModelChange;
  readonly state: "saving" | "failed";
}

/** Saves one change at a time, and shows it at once. */
function useModelSwitches(stored: readonly ModelEntry[]): ModelSwitches {
  const owner = useOwnerKey();
  const [latest, setLatest] = useState<Save | null>(null);
  // A change made under another owner counts as none, so neither its progress nor its failure
  // shows after a switch.
  const { change = null, state } = latest?.owner === owner ? latest : {};
  const saving = state === "saving" ? change : null;

  async function save(next: ModelChange) {
    // Taken from `stored` and not from the shown entries, which may already contain a change.
    const choices = stored.find(({ id }) => id === next.engine)?.data;
    // A request carries the app's disabled models as a whole, so a second one built on the same
    // `stored` list would undo the first.
    if (saving || !choices || !owner.client) return;
    const disabled = disabledAfter(choices.disabled, next);
    setLatest({ owner, change: next, state: "saving" });
    const answer = await answerWhile(currentOwner(), setModelPicks(owner.client, next.engine, disabled));
    if (!answer) return;
    // The list in the answer counts, not the one sent. It is stored before `latest` is cleared, so
    // that the switch does not jump back in between.
    if (answer.ok) setDisabledModels(next.engine, answer.data.disabled_models);
    // A failed change is no longer laid over the entries, so the switch returns to its saved
    // position beside the offer to try again.
    setLatest(answer.ok ? null : { owner, change: next, state: "failed" });
  }

  // Gives back `stored` itself when nothing is being saved, so that the memoized list items are
  // not computed anew on each render.
  const entries = useMemo(
    () => (saving ? stored.map((entry) => withChange(entry, saving)) : stored),
    [stored, saving],
  );
  return { entries, saving, failed: state === "failed" ? change : null, save };
}

function withChange(entry: ModelEntry, change: ModelChange): ModelEntry {
  // Entries of other apps are returned as the same objects; only the changed app gets a copy.
  if (!entry.data || entry.id !== change.engine) return entry;
  return { ...entry, data: { ...entry.data, disabled: disabledAfter(entry.data.disabled, change) } };
}

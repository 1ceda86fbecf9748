import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import { useMemo, useState } from "react";
import { findHarness, subscribeHarnesses, useDiscoveryDelayed, useHarnesses } from "../../stores/harnesses";
import { onAppDataReset } from "../../stores/lifecycle";
import { changeRecord } from "../../stores/record-write";
import { getSettings, useSettings } from "../../stores/records";
import { toggleErrorToast } from "../../ui/toasts";
import { type EngineStatusRow, isEngineReady } from "../status/rows";
import { useEngineRows } from "../status/use-rows";

// Which AI apps the person's coworkers may work through. As long as nobody chose, that is every one that can work.

/** What is chosen, from what was chosen before; null stands for no choice yet. */
type Choose = (stored: readonly EngineId[] | null) => ReadonlySet<EngineId>;

export const saveEngineChoice = (choose: Choose): Promise<boolean> =>
  changeRecord("settings", LOCAL_RECORD_ID, (settings) => ({
    ...settings,
    engines: orderEngines(choose(settings.engines)),
  }));

async function saveOrTell(
  choose: Choose,
  retry: () => void = () => void saveOrTell(choose),
): Promise<boolean> {
  const isSaved = await saveEngineChoice(choose);
  const title = { key: "engines.choice.saveFailedTitle" } as const;
  const detail = { key: "engines.choice.saveFailed" } as const;
  toggleErrorToast(isSaved, title, { detail, retry });
  return isSaved;
}

/** In the order in which Mivo lists AI apps. */
const orderEngines = (engines: ReadonlySet<string>): EngineId[] => ENGINE_IDS.filter((id) => engines.has(id));

/** Apps that the person is adding, whatever page they look at by the time when that is done. */
const toAdd = new Set<EngineId>();
onAppDataReset(() => toAdd.clear());
subscribeHarnesses(chooseAdded);

function chooseAdded(): void {
  for (const engine of toAdd) {
    const harness = findHarness(engine);
    // Where apps don't belong to accounts, one that is there counts as added.
    if (!(harness?.added ?? harness?.installed)) continue;
    toAdd.delete(engine);
    const { engines } = getSettings();
    if (engines && !engines.includes(engine))
      void saveOrTell((stored) => new Set([...(stored ?? engines), engine]));
  }
}

/** An app that the person adds is one that they want to use. */
export function chooseOnceAdded(engine: EngineId): void {
  toAdd.add(engine);
  chooseAdded();
}

export interface EngineChoice {
  readonly chosen: ReadonlySet<EngineId>;
  readonly saving: boolean;
  readonly toggle: (engine: EngineId, on: boolean) => void;
  /** Saves the choice; false when none of the candidates is chosen, or when that failed, which offers to `retry`. */
  readonly commit: (retry: () => void) => Promise<boolean>;
}

type Changes = ReadonlyMap<EngineId, boolean>;
const NO_CHANGES: Changes = new Map();

/**
 * The person's choice among the apps that can work. In the settings each change is saved at once, in the first steps
 * with `commit` alone.
 */
export function useEngineChoice(candidates: readonly EngineId[], kind: "engines" | "setup"): EngineChoice {
  const { engines: stored } = useSettings();
  const [saving, setSaving] = useState(false);
  const storedKey = stored?.join() ?? null;
  const [edit, setEdit] = useState({ storedKey, changes: NO_CHANGES });
  // What was changed of an older choice says nothing about this one.
  const changes = edit.storedKey === storedKey ? edit.changes : NO_CHANGES;
  const chosen = useMemo(() => chosenEngines(stored ?? candidates, changes), [stored, candidates, changes]);

  async function save(changed: Changes, retry?: () => void) {
    setSaving(true);
    const isSaved = await saveOrTell((now) => chosenEngines(now ?? candidates, changed), retry);
    setSaving(false);
    // The settings show what is in force. In the first steps the person goes on with what they chose.
    if (!isSaved && kind === "engines") setEdit({ storedKey, changes: NO_CHANGES });
    return isSaved;
  }
  return {
    chosen,
    saving,
    toggle(engine, on) {
      if (saving) return;
      const next = new Map([...changes, [engine, on]]);
      setEdit({ storedKey, changes: next });
      if (kind === "engines") void save(next);
    },
    commit: async (retry) => !saving && candidates.some((id) => chosen.has(id)) && save(changes, retry),
  };
}

function chosenEngines(base: readonly EngineId[], changes: Changes): ReadonlySet<EngineId> {
  const chosen = new Set(base);
  for (const [id, on] of changes) {
    if (on) chosen.add(id);
    else chosen.delete(id);
  }
  return chosen;
}

export interface EngineSettings extends Omit<EngineChoice, "commit"> {
  readonly rows: readonly EngineStatusRow[];
  /** The choice as it is stored, or every app that can be chosen. */
  readonly selected: readonly EngineId[];
  /** Looking for apps takes longer, because the computer is short of memory. */
  readonly memoryDelay: boolean;
}

/** All that the settings show of the AI apps. */
export function useEngineSettings(): EngineSettings {
  const rows = useEngineRows();
  const { harnesses } = useHarnesses();
  const { engines } = useSettings();
  const candidates = useMemo(() => {
    const enabled = new Set(harnesses.filter((harness) => harness.enabled).map(({ id }) => id));
    return rows
      .filter((row) => row.added !== false && isEngineReady(row) && enabled.has(row.id))
      .map(({ id }) => id);
  }, [rows, harnesses]);
  const { chosen, saving, toggle } = useEngineChoice(candidates, "engines");
  return {
    rows,
    chosen,
    selected: engines ?? candidates,
    saving,
    toggle,
    memoryDelay: useDiscoveryDelayed(),
  };
}

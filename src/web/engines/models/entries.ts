import type { EngineId } from "@mivo/shared/records/product-fields";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { useEffect, useMemo, useState } from "react";
import { useStableValue } from "../../hooks/stable-value";
import {
  getDisabledModels,
  setDisabledModels,
  setModelCatalogue,
  useDisabledModels,
} from "../../stores/models";
import { type OwnerKey, useOwnerKey } from "../../stores/owner-key";
import { askWhenWarm } from "./engine-models";
import { type ModelChoices, readModelChoices } from "./reads";

interface ModelEngine {
  readonly id: EngineId;
  readonly name: string;
  readonly adapter: string;
  /** Another one may have other models. */
  readonly version: string | null;
}

/** An AI app with its models, as far as they are known. */
export interface ModelEntry extends Omit<ModelEngine, "version"> {
  readonly data?: ModelChoices;
  /** Why the last reading failed. */
  readonly error?: RuntimeErrorData;
  /** What is shown is being read anew. */
  readonly checking: boolean;
}

export interface ModelEntries {
  readonly entries: readonly ModelEntry[];
  readonly reload: () => void;
}

interface Reading {
  readonly owner: OwnerKey;
  readonly engines: readonly ModelEngine[];
  readonly results: ReadonlyMap<EngineId, Pick<ModelEntry, "data" | "error">>;
  /** The apps that are still being read. */
  readonly open: ReadonlySet<EngineId>;
}

/** Reads the models of these AI apps, and keeps what the person switched off up to date. */
export function useModelEntries(given: readonly ModelEngine[]): ModelEntries {
  const owner = useOwnerKey();
  const engines = useStableValue(given);
  const disabled = useDisabledModels();
  const [reading, setReading] = useState(() => beginReading(owner, engines));
  if (reading.owner !== owner || reading.engines !== engines) setReading(beginReading(owner, engines));
  const [reloads, setReloads] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload reads all of them once more.
  useEffect(() => {
    const { client } = owner;
    if (!client) return;
    const controller = new AbortController();
    for (const engine of engines)
      void readWhenWarm(client, engine, controller.signal).then((result) => {
        if (result) setReading((current) => withResult(current, engine.id, result));
      });
    return () => controller.abort();
  }, [owner, engines, reloads]);

  const entries = useMemo(
    () =>
      reading.engines.map((engine): ModelEntry => {
        const { data, error } = reading.results.get(engine.id) ?? {};
        return {
          ...engine,
          ...(data && { data: { ...data, disabled: disabled.get(engine.id) ?? data.disabled } }),
          ...(error && { error }),
          checking: data !== undefined && reading.open.has(engine.id),
        };
      }),
    [reading, disabled],
  );
  return {
    entries,
    reload() {
      setReading((current) => ({ ...current, open: new Set(current.engines.map(({ id }) => id)) }));
      setReloads((count) => count + 1);
    },
  };
}

const beginReading = (owner: OwnerKey, engines: readonly ModelEngine[]): Reading => ({
  owner,
  engines,
  results: new Map(),
  open: new Set(engines.map(({ id }) => id)),
});

type Result = { readonly data: ModelChoices } | { readonly error: RuntimeErrorData };

/** A reading that failed leaves the models that were known. */
function withResult(reading: Reading, id: EngineId, result: Result): Reading {
  const known = "error" in result ? reading.results.get(id) : undefined;
  return {
    ...reading,
    results: new Map([...reading.results, [id, { ...known, ...result }]]),
    open: new Set([...reading.open].filter((other) => other !== id)),
  };
}

/** Null when nobody waits for the models any more. */
async function readWhenWarm(
  client: RuntimeCaller,
  engine: ModelEngine,
  signal: AbortSignal,
): Promise<Result | null> {
  let before: readonly string[] | undefined;
  const ask = () => {
    before = getDisabledModels(engine.id);
    return readModelChoices(client, engine, () => !signal.aborted);
  };
  const answer = await askWhenWarm(ask, signal);
  if (!answer) return null;
  if (!answer.ok) return { error: answer.error };
  // The person may have switched a model meanwhile.
  if (getDisabledModels(engine.id) === before) setDisabledModels(engine.id, answer.data.disabled);
  setModelCatalogue(answer.data.catalogue);
  return { data: answer.data };
}

/*
 * Keeps envelopes as numbered JSON files, the lowest number being the next to go out. push writes
 * behind the last number and unshift before the first, while shift hands out an envelope without
 * deleting its file; only forget does that. All steps run one after another through a queue,
 * because each reads the folder before it acts on it.
 */
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "@mivo/node/replace-file";
import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import type { Envelope, OfflineStore } from "@sentry/core";
import { isMissingFileError, reportMainError } from "../../process/errors";

/** Reports that wait for the service; one more drops the oldest. */
const MAX_REPORTS = 30;
/**
 * Numbers may be negative, since unshift counts down past zero. Files with other names are passed
 * over.
 */
const FILE = /^(-?\d+)\.json$/;

interface WrittenBytes {
  readonly bytes: string;
}

type Item = readonly [header: unknown, payload: unknown];

/** The items in a form that JSON keeps: bytes become base64. */
export const writtenItems = ([, items]: Envelope): readonly Item[] =>
  (items as readonly Item[]).map(([header, payload]) =>
    payload instanceof Uint8Array
      ? [header, { bytes: Buffer.from(payload).toString("base64") } satisfies WrittenBytes]
      : [header, payload],
  );

/**
 * Throws on text that is not such an envelope, and take removes the file for it.
 */
function readEnvelope(text: string): Envelope {
  const [header, items] = JSON.parse(text) as [unknown, readonly Item[]];
  const isAttachment = ([itemHeader]: Item) =>
    (itemHeader as { readonly type?: unknown } | null)?.type === "attachment";
  const read = items.map((item) =>
    isAttachment(item) ? [item[0], Buffer.from((item[1] as WrittenBytes).bytes, "base64")] : item,
  );
  return [header, read] as unknown as Envelope;
}

export interface TakenEnvelope {
  readonly envelope: Envelope;
  /** Removes it from the folder, where it stays until then, so that it outlives the end of the process. */
  readonly forget: () => Promise<void>;
}

interface OutboxStore extends Pick<OfflineStore, "push" | "unshift"> {
  readonly shift: () => Promise<TakenEnvelope | undefined>;
}

/** Keeps envelopes in a folder, a file for each, in the order of their numbers. */
export function createOutboxStore(folder: string): OutboxStore {
  // Lives in memory only, so a file that was handed out but not forgotten is offered again after a
  // restart.
  const taken = new Set<number>();
  const enqueue = createSerialQueue();
  // A failed step is reported and gives undefined, so callers see no rejection.
  const inTurn = <Result>(step: () => Promise<Result>): Promise<Result | undefined> =>
    enqueue(step).catch((error: unknown) => {
      reportMainError(error, { site: "main.telemetry.outbox" });
      return undefined;
    });
  const fileOf = (number: number) => join(folder, `${number}.json`);
  const numbers = async (): Promise<readonly number[]> => {
    try {
      const names = await readdir(folder);
      const found = names.flatMap((name) => FILE.exec(name)?.[1] ?? []);
      // Sorted as numbers; as text, 10 would come before 9.
      return found.map(Number).sort((a, b) => a - b);
    } catch (error) {
      if (isMissingFileError(error)) return [];
      throw error;
    }
  };
  const add = async (envelope: Envelope, place: (numbers: readonly number[]) => number) => {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const known = await numbers();
    const text = JSON.stringify([envelope[0], writtenItems(envelope)]);
    await replaceFile(fileOf(place(known)), text, { mode: 0o600 });
    // With 30 files known, 30 + 1 - 30 gives one to drop; with 29, none. The new report is not
    // among them, even if it went to the front.
    const dropped = known.slice(0, Math.max(known.length + 1 - MAX_REPORTS, 0));
    for (const number of dropped) await remove(number);
  };
  const remove = async (number: number) => {
    await rm(fileOf(number), { force: true });
    // The number can be given out again, and a new file under it would be skipped if it stayed in
    // the set.
    taken.delete(number);
  };
  const take = async (): Promise<TakenEnvelope | undefined> => {
    for (const number of await numbers()) {
      if (taken.has(number)) continue;
      // Stands outside the try: a file that cannot be read is reported and stays, while one that
      // cannot be parsed is removed.
      const text = await readFile(fileOf(number), "utf8");
      try {
        const envelope = readEnvelope(text);
        taken.add(number);
        return { envelope, forget: () => inTurn(() => remove(number)) };
      } catch {
        // Cut off or edited: there is nothing in it that could be sent.
        await remove(number);
      }
    }
    return undefined;
  };

  return {
    // Here taken is the list of known numbers, not the set above. Files 3 and 7 make the next one
    // 8, and an empty folder gives 1.
    push: async (envelope) => void (await inTurn(() => add(envelope, (taken) => (taken.at(-1) ?? 0) + 1))),
    // Files 1 and 2 put this one at 0, the next at -1.
    unshift: async (envelope) => void (await inTurn(() => add(envelope, ([first = 1]) => first - 1))),
    shift: () => inTurn(take),
  };
}

import type { Act, Effects } from "./effects";
import { pathFrom } from "./real-path";

/** A word with all that it may become in a row; null where that is not known. */
export type Arguments = readonly (string | null)[];

/** Where commands of a line run, and what is gathered of them. */
export interface Place {
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** Every folder in which a command of the line may run: to change into one may fail. */
  readonly folders: string[];
  readonly effects: Effects;
  /** Takes in a line that stands within this one. */
  readLine(line: string): void;
}

export function touch({ folders, effects }: Place, act: Act, path: string | null, isDeep = false): void {
  if (path === null) effects.touches.push({ act, path });
  else for (const folder of folders) effects.touches.push({ act, path: pathFrom(folder, path), isDeep });
}

export const isOption = (arg: string | null) => /^-./.test(arg ?? "");
export const operandsOf = (args: Arguments): Arguments => args.filter((arg) => !isOption(arg));

import { type BigIntStats, statSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { delimiter, isAbsolute } from "node:path";
import type { LimitPolicy } from "@mivo/shared/records/hard-limit";
import { isWithin } from "../folders/work-folders";
import type { BindingLimit } from "./judge";
import { type PathPattern, readPathPattern } from "./path-patterns";
import { realPath } from "./real-path";

// The part of the limits that can be held below an AI app: whole folders that exist, and that no coworker may read or
// change. A single file is none of it, since most programs put a new one in its place whenever they save it.

/** A folder that is kept from an AI app and from all that it starts, whatever that tries. */
export interface FencedFolder {
  readonly path: string;
  /** Tells it from another one that takes its place later: that one is open. */
  readonly identity: string;
  /** Nothing in it can be read either. */
  readonly isHidden: boolean;
  /** For a single file: what is shown in its place. */
  readonly instead?: string;
}

/** What the AI app itself cannot work without. */
interface FenceNeeds {
  readonly cwd: string;
  readonly runtimeFolder: string;
  readonly environment: Readonly<Record<string, string | undefined>>;
}

const SYSTEM = /^\/(?:bin|boot|dev|etc|lib\w*|proc|run|sbin|sys|usr)(?:\/|$)/;
/** Folders in a person's home where programs keep what they need, but for those with keys alone. */
const OWN_SETTINGS = /^\.(?!(?:ssh|gnupg|aws|password-store)(?:\/|$))/;

/** Only changes of one kind are forbidden: a fence would stop them all. */
const isAboutOneChange = ({ kind }: LimitPolicy) => kind === "deleteFiles" || kind === "moveFiles";

export function identityOf(path: string): string | null {
  let found: BigIntStats | undefined;
  try {
    found = statSync(path, { bigint: true });
  } catch {
    return null;
  }
  return found.isDirectory() ? `${found.dev}:${found.ino}:${found.birthtimeNs}` : null;
}

/** The folders that a fence should keep from the coworkers whom these limits bind. */
export function foldersToFence(limits: readonly BindingLimit[], needs: FenceNeeds): readonly FencedFolder[] {
  const { cwd, runtimeFolder, environment } = needs;
  const home = realPath(homedir());
  const programs = (environment.PATH ?? "").split(delimiter).filter(isAbsolute);
  const needed = [home, runtimeFolder, tmpdir(), ...programs].map(realPath);
  const canBe = (path: string, isHidden: boolean) =>
    !SYSTEM.test(path) &&
    !(isWithin(home, path) && OWN_SETTINGS.test(path.slice(home.length + 1))) &&
    ![...needed, ...(isHidden ? [realPath(cwd)] : [])].some((folder) => isWithin(path, folder));

  const wanted = limits.flatMap(({ mode, policy }) => {
    // What the person may say yes to has to be within reach then.
    if (!policy || mode !== "enforced") return [];
    const folders = (patterns: readonly string[], isHidden: boolean) => {
      const read = patterns.map((pattern) => readPathPattern(pattern, cwd));
      if (read.some(({ isException }) => isException)) return [];
      return read
        .filter(({ isWhole, folder }) => isWhole && canBe(folder, isHidden))
        .map(({ folder: path }) => ({ path, isHidden }));
    };
    return [
      ...folders(policy.read_paths, true),
      ...(isAboutOneChange(policy) ? [] : folders(policy.paths, false)),
    ];
  });
  // One within another adds nothing, unless it hides what the other only keeps as it is.
  const isCovered = ({ path, isHidden }: (typeof wanted)[number], index: number) =>
    wanted.some(
      (other, at) =>
        at !== index &&
        isWithin(other.path, path) &&
        (other.isHidden || !isHidden) &&
        (other.path !== path || other.isHidden !== isHidden || at < index),
    );
  return wanted
    .filter((folder, index) => !isCovered(folder, index))
    .flatMap((folder) => {
      const identity = identityOf(folder.path);
      return identity === null ? [] : [{ ...folder, identity }];
    })
    .sort((one, other) => one.path.length - other.path.length);
}

/** Whether a fence keeps all that these patterns are about from being read, or from being changed, at this moment. */
export const areFenced = (
  fenced: readonly FencedFolder[],
  patterns: readonly PathPattern[],
  act: "read" | "change",
): boolean =>
  patterns.every(
    ({ isWhole, isException, folder }) => isWhole && !isException && isFenced(fenced, folder, act),
  );

const isFenced = (fenced: readonly FencedFolder[], path: string, act: "read" | "change"): boolean =>
  fenced.some(
    (folder) =>
      isWithin(folder.path, path) &&
      (folder.isHidden || act === "change") &&
      identityOf(folder.path) === folder.identity,
  );

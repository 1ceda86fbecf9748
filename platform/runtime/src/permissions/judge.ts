import { dirname, join, relative, resolve, sep } from "node:path";
import type { LimitMode, LimitPolicy } from "@mivo/shared/records/hard-limit";
import type { FolderConfirmation } from "@mivo/shared/runtime/protocol/enums";
import { STOP_REASONS } from "@mivo/shared/runtime/stop-reasons";
import { ownWorkFolders } from "../folders/own-folders";
import { isWithin } from "../folders/work-folders";
import { appPorts } from "../harness/app-ports";
import type { Effects, Touch } from "./effects";
import type { FencedFolder } from "./fenced-folders";
import { matchLimit } from "./limit-match";
import { leadsToFolder, realPath, realPlace } from "./real-path";
import { whatRunsLater } from "./runs-later";
import { type CallEffects, type CheckedCall, effectsOf } from "./tool-call";

/** A limit that binds the coworker of a session. */
export interface BindingLimit {
  readonly id: string;
  readonly text: string;
  readonly mode: LimitMode;
  /** Null as long as nobody has worked out what the text means. */
  readonly policy: LimitPolicy | null;
}

/** What counts for the calls of a session. */
export interface Rules {
  readonly limits: readonly BindingLimit[];
  /** Where the coworker works, and where patterns begin: a call may come from another folder. */
  readonly folder: string;
  /** Files that change only with the person's yes. */
  readonly askPaths: readonly string[];
  /** The folder with the store and the keys. */
  readonly runtimeFolder: string;
  /** The folders that are kept from the AI app as it runs now. */
  readonly fenced: readonly FencedFolder[];
}

type RefusingLimit = Pick<BindingLimit, "id"> & Pick<LimitPolicy, "kind">;

type Verdict =
  /** No rule speaks against it. The AI app may still ask for itself. */
  | { readonly type: "pass" }
  /** The reason is the text of the limit, by which the chat shows it. Null: a rule of Mivo's own. */
  | { readonly type: "refuse"; readonly reason: string; readonly limit: RefusingLimit | null }
  /** Null: no single limit, but files that the person keeps for themselves. */
  | {
      readonly type: "ask";
      readonly limit: string | null;
      readonly folder_confirmation?: FolderConfirmation | undefined;
    };

/** So many are read in a few dozen milliseconds. */
const MAX_NAMES = 20_000;

/** What coworkers are told of their limits, those included that came after the session began. */
const TELLS_OF_LIMITS = /^coworkers\/[^/]+\/(?:limits\.md$|adrs(?:\/|$))/;

/** Decides about a call by its text alone; nothing runs and nothing changes. */
export function judge(
  call: CheckedCall,
  rules: Rules,
  environment: Readonly<Record<string, string | undefined>>,
): Verdict & Pick<Effects, "folders"> {
  const effects = effectsOf(call, environment);
  return { ...decide(call, effects, rules, environment), folders: effects.folders };
}

function decide(
  call: CheckedCall,
  effects: CallEffects,
  { limits, folder, askPaths, runtimeFolder, fenced }: Rules,
  environment: Readonly<Record<string, string | undefined>>,
): Verdict {
  const text = /^(?:runCommand|openWebsite)$/.test(effects.kind) ? JSON.stringify(call.input) : "";
  if ([...appPorts].some((port) => new RegExp(`[:/ ]${port}\\b`).test(text)))
    return { type: "refuse", reason: STOP_REASONS.ownServers, limit: null };
  const touches = effects.touches.filter((touch) => touch.path !== null) as readonly (Touch & {
    path: string;
  })[];
  const real = touches.map((touch) => ({ ...touch, path: realPlace(touch.path, touch) }));
  const own = realPath(runtimeFolder);
  if (real.some((touch) => isOwnFile(touch, own)))
    return { type: "refuse", reason: STOP_REASONS.ownFiles, limit: null };

  const names = { left: MAX_NAMES };
  const matches = limits.map((limit) => ({
    ...limit,
    match: limit.policy
      ? matchLimit(limit.policy, effects, call, { folder, fenced }, names)
      : effects.kind === "readFiles"
        ? "no"
        : "maybe",
  }));
  const changes = real.filter(({ act }) => act !== "read");
  const broken = matches.find(({ match, mode }) => match === "yes" && mode === "enforced");
  if (broken) {
    const kind = broken.policy?.kind ?? null;
    // A limit on changes also keeps files from being deleted, and the person hears what the coworker tried.
    const isDeletion =
      kind === "editFiles" && changes.length > 0 && changes.every(({ act }) => act === "delete");
    return {
      type: "refuse",
      reason: broken.text,
      limit: { id: broken.id, kind: isDeletion ? "deleteFiles" : kind },
    };
  }

  const kept = askPaths.map((path) => realPath(resolve(folder, path)));
  const tellingOfLimits = join(own, "coworkers");
  const runsLater = whatRunsLater(environment);
  const isKept = ({ act, path, isDeep, isPartly }: (typeof changes)[number]) =>
    [...kept, ...(isPartly && isDeep ? [tellingOfLimits] : [])].some(
      (file) => isWithin(file, path) || (isDeep && isWithin(path, file)),
    ) ||
    runsLater(path, act === "edit" && isDeep) ||
    TELLS_OF_LIMITS.test(relative(own, path).replaceAll(sep, "/"));
  // A stranger's files may be such as well.
  const isStrange = changes.some((touch) => touch.isStrange && isWithin(touch.path, realPath(folder)));
  const asking =
    matches.find(({ match }) => match === "yes") ?? matches.find(({ match }) => match === "maybe");
  if (!asking && !isStrange && !changes.some(isKept)) return { type: "pass" };
  return { type: "ask", limit: asking?.id ?? null, folder_confirmation: wholeFolder(changes) };
}

/** The Runtime's store, its keys and the secrets beside them. Other folders there may be looked at. */
function isOwnFile({ act, path, isDeep, isPartly }: Touch & { readonly path: string }, own: string) {
  if (act !== "read" && isDeep && !isPartly && isWithin(path, own)) return true;
  if (!isWithin(own, path) || path === own || ownWorkFolders(own).some((folder) => isWithin(folder, path)))
    return false;
  if (act !== "read") return true;
  return dirname(path) === own
    ? !leadsToFolder(path)
    : /^(?:run|secrets)$/.test(path.slice(own.length + 1).split(sep)[0] ?? "");
}

const FOLDER_ACTIONS = { delete: "delete", move: "move" } as const;

/** To delete or move a whole folder is asked about in words of its own. */
function wholeFolder(changes: readonly (Touch & { path: string })[]): FolderConfirmation | undefined {
  const isWhole = ({ act, path, isPartly, named }: Touch & { path: string }) =>
    act in FOLDER_ACTIONS && !isPartly && !named && leadsToFolder(path);
  const found = changes.find(isWhole);
  return found && { action: FOLDER_ACTIONS[found.act as keyof typeof FOLDER_ACTIONS], folder: found.path };
}

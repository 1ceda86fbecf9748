import type { FailureKind } from "@mivo/shared/report/contract";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { fieldOf } from "@mivo/shared/values/field-of";

/** Where a handled error happened and what is known about it. */
export interface MainReportContext {
  /** "main.<area>.<action>" */
  readonly site: `main.${string}` | `update.${string}` | "desktop.cua-readiness" | "voice.brainstorm";
  readonly failure?: { readonly kind: FailureKind };
  readonly expected?: string;
  /** What only some sites tell. */
  readonly [detail: string]: unknown;
}

type ReportHandler = (error: unknown, context: MainReportContext) => Promise<unknown>;

let reportHandler: ReportHandler | undefined;

/** Decides where handled errors go. What is reported before is lost. */
export function observeHandledErrors(handler: ReportHandler): void {
  reportHandler = handler;
}

/** Reports an error that the caller has dealt with. Never throws, never waits. */
export function reportMainError(error: unknown, context: MainReportContext): void {
  try {
    reportHandler?.(error, context).catch(() => {});
  } catch {
    // A report that fails has nowhere left to be reported.
  }
}

/** What a failure is handed to where nobody waits for the outcome. */
export const reportTo =
  (site: MainReportContext["site"]) =>
  (error: unknown): void =>
    reportMainError(error, { site });

const CODE = /^[A-Z][A-Z0-9_]{0,31}$/;

/** The code of a system or database error, "unknown" for everything that has none. */
export function errorCode(error: unknown): string {
  const code = fieldOf(error, "code");
  return typeof code === "string" && CODE.test(code) ? code : "unknown";
}

export const isMissingFileError = (error: unknown): boolean => errorCode(error) === "ENOENT";
export const isAlreadyExistsError = (error: unknown): boolean => errorCode(error) === "EEXIST";

export type ResourceKind = "disk" | "memory";

const RESOURCE_CODES: ReadonlyMap<unknown, ResourceKind> = new Map([
  ["SQLITE_FULL", "disk"],
  ["ENOSPC", "disk"],
  ["ENOMEM", "memory"],
  ["EAGAIN", "memory"],
]);

/** Windows ends a process that could not get memory with C000012D, read unsigned or signed. */
const OUT_OF_MEMORY_EXITS: readonly (number | null)[] = [0xc000012d, 0xc000012d | 0];

export const resourceKindOfCode = (code: unknown): ResourceKind | undefined => RESOURCE_CODES.get(code);

export const resourceKindOfExitCode = (code: number | null): "memory" | undefined =>
  OUT_OF_MEMORY_EXITS.includes(code) ? "memory" : undefined;

/** Tells whether a failure, or one that caused it, came from a full disk or a lack of memory. */
export function classifyResourceFailure(error: unknown): ResourceKind | undefined {
  for (const cause of causeChain(error)) {
    const code = fieldOf(cause, "code");
    if (code === "out_of_resources") {
      const resource = fieldOf(fieldOf(cause, "details"), "resource");
      return resource === "disk" || resource === "memory" ? resource : undefined;
    }
    // A file watcher that ran out of watches says ENOSPC, too; the disk is not full.
    const outOfWatches = code === "ENOSPC" && fieldOf(cause, "syscall") === "watch";
    const kind = outOfWatches ? undefined : resourceKindOfCode(code);
    if (kind) return kind;
  }
  return undefined;
}

/** Like `classifyResourceFailure`, and also knows results that carry the code as their `errno`. */
export const isResourceExhausted = (error: unknown): boolean =>
  causeChain(error).some((cause) => resourceKindOfCode(fieldOf(cause, "errno")) !== undefined) ||
  classifyResourceFailure(error) !== undefined;

import { normalizeFrameFile, parseStackFrames, type StackFrame } from "./stack";

// An unhandled rejection with the errors that it names. The crash-report client also reads stack frames out of a
// message that merely spells some out; the tree knows which frames truly are an error's own.

interface ErrorRecord {
  readonly name: string;
  readonly message: string;
  readonly frames: readonly StackFrame[];
  /** Whether the stack began with the error's own name and message. */
  readonly header: boolean;
  /** The errors it names, under "cause" and "errors[0]" and so on. */
  readonly links: ReadonlyMap<string, ErrorRecord>;
}

/** What the tree reads of an error of an event. */
interface EventError {
  readonly mechanism?: {
    readonly type: string;
    readonly exception_id?: number;
    readonly parent_id?: number;
    readonly source?: string;
  };
}

interface ErrorTree {
  readonly root: ErrorRecord | undefined;
  /** Whether the frame belongs to the error of the event, or to any error when none is given. */
  readonly keep: (frame: StackFrame, value?: EventError) => boolean;
}

const DEPTH_LIMIT = 8;
const OBJECT_LIMIT = 32;
/** Characters of messages and stacks that one tree reads. */
const TEXT_BUDGET = 128 * 1024;

export function errorTree(reason: unknown, values: readonly EventError[]): ErrorTree {
  const { root, records } = readErrors(reason);
  const spelledOut = new Set(
    records
      .filter(({ header }) => header)
      .flatMap(({ message }) => message.split("\n"))
      .flatMap((line) => parseStackFrames(line, "").map(frameKey)),
  );
  const ownKeys = new Map(records.map((record) => [record, new Set(record.frames.map(frameKey))]));

  const recordOf = (value: EventError, depth = 0): ErrorRecord | undefined => {
    const { type = "", parent_id, source } = value.mechanism ?? {};
    if (values.length === 1 || type.includes("unhandledrejection")) return root;
    const parent = values.find(({ mechanism }) => mechanism?.exception_id === parent_id);
    if (parent_id === undefined || source === undefined || !parent || depth === DEPTH_LIMIT) return undefined;
    return recordOf(parent, depth + 1)?.links.get(source);
  };

  const keep = (frame: StackFrame, value?: EventError) => {
    const key = frameKey(frame);
    if (spelledOut.has(key) || spelledOut.has(frameKey({ ...frame, function: "" }))) return false;
    const owners = value === undefined ? records : [recordOf(value)];
    return owners.some((owner) => owner !== undefined && ownKeys.get(owner)?.has(key));
  };
  return { root, keep };
}

/** Equal for the same call, whoever read it from a stack. */
export const frameKey = ({ function: name, filename, lineno, colno }: StackFrame): string =>
  JSON.stringify([name || "?", normalizeFrameFile(filename, ""), lineno, colno]);

function readErrors(reason: unknown) {
  const seen = new Map<unknown, ErrorRecord | undefined>();
  const records: ErrorRecord[] = [];
  let budget = TEXT_BUDGET;

  const visit = (value: unknown, depth: number): ErrorRecord | undefined => {
    const isObject = typeof value === "object" && value !== null;
    if (!isObject || depth > DEPTH_LIMIT || seen.has(value) || seen.size === OBJECT_LIMIT)
      return seen.get(value);
    seen.set(value, undefined);
    // Whatever was rejected may run code of its own when it is read.
    try {
      const { name, message, stack, cause, errors } = value as Partial<AggregateError>;
      const hasStack = typeof stack === "string";
      if (!isTaggedError(value) && !hasStack) return undefined;
      if (typeof message !== "string" || typeof name !== "string") return undefined;

      if (hasStack) budget -= message.length + stack.length;
      const links = new Map<string, ErrorRecord>();
      const read = hasStack && budget >= 0 ? readStack(name, message, stack) : { header: false, frames: [] };
      const record: ErrorRecord = { name, message, links, ...read };
      seen.set(value, record);
      records.push(record);

      const linked = Array.isArray(errors) ? errors.slice(0, OBJECT_LIMIT) : [];
      const named = [["cause", cause], ...linked.map((error, index) => [`errors[${index}]`, error])] as const;
      for (const [source, error] of named) {
        const link = visit(error, depth + 1);
        if (link !== undefined) links.set(String(source), link);
      }
      return record;
    } catch {
      return seen.get(value);
    }
  };
  return { root: visit(reason, 0), records };
}

const isTaggedError = (value: object) =>
  value instanceof Error || Object.prototype.toString.call(value) === "[object Error]";

const LINE_BREAK = /\r\n|[\r\u2028\u2029]/g;

function readStack(name: string, message: string, stack: string) {
  const text = stack.replace(LINE_BREAK, "\n");
  const headers = [`${name}: ${message.replace(LINE_BREAK, "\n")}`, ...(message === "" ? [name] : [])];
  const own = headers.find((line) => text === line || text.startsWith(`${line}\n`));
  const body = own === undefined ? text : text.slice(own.length + 1);
  // A stack that begins otherwise may hold an older message: then every line has to be a call.
  const isReadable = own !== undefined || body.split("\n").every((line) => /^\s*(?:at .+)?$/.test(line));
  return { header: own !== undefined, frames: isReadable ? parseStackFrames(body, "") : [] };
}

import type { z } from "zod";
import type { HandledReport } from "../../../report/contract";
import type { RuntimeToolStep } from "../../../tools/tables";
import type { ReadonlyDeep } from "../../../values/readonly-deep";
import type { SessionState } from "../enums";
import type { RuntimeErrorCode } from "../error-codes";
import type { RuntimeErrorData } from "../errors";

// The tools of the Runtime, a file a subject. Both sides take their types from here: whoever calls a tool, and the
// Runtime, which answers. A page imports the subjects that it uses, and a schema is built when it is first needed.

/** What is known of a call that was refused. */
export interface RefusedCall {
  readonly args: Readonly<Record<string, unknown>>;
  /** The argument that was refused, as a dotted path; null where the refusal is about none. */
  readonly field: string | null;
  readonly harnessAdapter: string | undefined;
}

/** What is special about calling a tool; for most, nothing is. */
export interface ToolTraits {
  /** It only reads, so a call whose connection was lost may be sent a second time. */
  readonly retryableRead?: true;
  /** It reads one record: a connection that closed under it is opened anew, and a report tells of it in detail. */
  readonly readsRecord?: true;
  /** After a sleep it only renews the connection: whoever called begins anew. */
  readonly begunAnewByCaller?: true;
  /** It gives an AI app a message: the first one of its session, or a further one. */
  readonly message?: "first" | "further";
  /**
   * It acts for the signed-in account and says so: "start" unless the arguments name a session, whose account counts
   * then; "selection" likewise, and only once the account's own settings are there; "always" in any case.
   */
  readonly accountScope?: "start" | "selection" | "always";
  /** The refusals that callers expect and deal with, so that they are no faults: by their codes, or told by the call. */
  readonly refusalsThatAnswer?:
    | readonly RuntimeErrorCode[]
    | ((error: RuntimeErrorData, call: RefusedCall) => boolean);
  /** The state that it brings a session to: one that is there already refuses without a fault. */
  readonly leadsTo?: SessionState;
  /** The arguments of which a call has one, for reports to name. */
  readonly variants?: readonly SendVariant[];
  /** Reports tell how long a time-out took, also where the Runtime is not on this computer. */
  readonly timed?: true;
  /** A time-out is reported as one, and not as a Runtime that cannot be reached. */
  readonly reportsTimeout?: true;
}

type SendVariant = NonNullable<HandledReport["send_variant"]>;

interface ToolEntry extends ToolTraits {
  readonly input: () => z.ZodObject;
  /** The structured content of the answer. */
  readonly output: () => z.ZodType;
}

/** One way to call the Runtime: a tool, or one of the actions of a tool that has several. */
export interface RuntimeTool<Input extends z.ZodObject = z.ZodObject, Output extends z.ZodType = z.ZodType>
  extends ToolTraits {
  readonly name: string;
  /** Goes with the arguments by itself. */
  readonly action?: string;
  readonly input: () => Input;
  readonly output: () => Output;
}

/** A tool that coworkers have, in place of the application. */
export interface CoworkerTool extends RuntimeTool {
  /** What a chat says that the coworker did with it. */
  readonly step: RuntimeToolStep;
}

type ToolOf<Entry> = Entry extends {
  readonly input: () => infer Input extends z.ZodObject;
  readonly output: () => infer Output extends z.ZodType;
}
  ? RuntimeTool<Input, Output>
  : { readonly [Action in keyof Entry]: ToolOf<Entry[Action]> };

type Entries = Readonly<Record<string, ToolEntry | Readonly<Record<string, ToolEntry>>>>;

/** The tools of a subject by their names; where a tool has actions, those by theirs. */
export function defineTools<const Table extends Entries>(
  table: Table,
): { readonly [Name in keyof Table]: ToolOf<Table[Name]> } {
  const tools = Object.entries(table).map(([name, entry]) => {
    if (isTool(entry)) return [name, toolOf(name, entry)];
    const actions = Object.entries(entry).map(([action, own]) => [action, { ...toolOf(name, own), action }]);
    return [name, Object.fromEntries(actions)];
  });
  return Object.fromEntries(tools);
}

/** The same for the tools that coworkers have. */
export const defineCoworkerTools = <
  const Table extends Readonly<Record<string, ToolEntry & Pick<CoworkerTool, "step">>>,
>(
  table: Table,
): { readonly [Name in keyof Table]: ToolOf<Table[Name]> & Pick<CoworkerTool, "step"> } =>
  defineTools(table) as never;

const isTool = (entry: ToolEntry | Readonly<Record<string, ToolEntry>>): entry is ToolEntry =>
  typeof entry.output === "function";

const toolOf = (name: string, { input, output, ...traits }: ToolEntry): RuntimeTool => ({
  ...traits,
  name,
  input: once(input),
  output: once(output),
});

function once<Value>(make: () => Value): () => Value {
  let made: Value | undefined;
  return () => {
    made ??= make();
    return made;
  };
}

/** What a caller hands over. */
export type ToolArgumentsOf<Tool extends RuntimeTool> = ReadonlyDeep<z.input<ReturnType<Tool["input"]>>>;
/** The same as the Runtime reads it, with what was left out filled in. */
export type ToolInput<Tool extends RuntimeTool> = z.output<ReturnType<Tool["input"]>>;
/** What the Runtime answers. */
export type ToolAnswer<Tool extends RuntimeTool> = ReadonlyDeep<z.input<ReturnType<Tool["output"]>>>;
/** The same as the caller reads it. */
export type ToolOutput<Tool extends RuntimeTool> = z.output<ReturnType<Tool["output"]>>;

/** Refuses a name that the tool does not know, also in arguments that were put together before. */
export type NoOtherArguments<Given, Tool extends RuntimeTool> = {
  readonly [Name in Exclude<keyof Given, keyof ToolArgumentsOf<Tool>>]: never;
};

/** A call as it goes to the Runtime. */
export const toolRequest = <Tool extends RuntimeTool, Given extends ToolArgumentsOf<Tool>>(
  { name, action }: Tool,
  given: Given & NoOtherArguments<Given, Tool>,
): { readonly name: string; readonly arguments: Readonly<Record<string, unknown>> } => ({
  name,
  arguments: action === undefined ? given : { action, ...given },
});

import { z } from "zod";
import type { ReadonlyDeep } from "../../values/readonly-deep";
import type { RequestMember } from "../channels";

// The requests over the bridge, a file a subject. The bridge's members, the page and the main process all take from here
// what goes with a request and what is answered.

interface Entry {
  /** Without it nothing goes with the request. */
  readonly payload?: z.ZodType;
  readonly reply: z.ZodType;
}

export interface BridgeRequest<Payload extends z.ZodType = z.ZodType, Reply extends z.ZodType = z.ZodType> {
  /** The member of the bridge that sends it. */
  readonly member: RequestMember;
  readonly payload: Payload;
  readonly reply: Reply;
}

type RequestOf<Own extends Entry> = BridgeRequest<
  Own extends { readonly payload: infer Payload extends z.ZodType } ? Payload : z.ZodUndefined,
  Own["reply"]
>;

/** Whatever came with a request that takes nothing, an event for example, is dropped. */
const NOTHING = z.unknown().transform(() => undefined);

/** The requests of a subject by the bridge members that send them. */
export function defineRequests<const Table extends { readonly [Member in RequestMember]?: Entry }>(
  table: Table,
): { readonly [Member in keyof Table]: Table[Member] extends Entry ? RequestOf<Table[Member]> : never } {
  const requests = Object.entries(table).map(([member, own]) => [
    member,
    { payload: NOTHING, ...own, member },
  ]);
  return Object.fromEntries(requests);
}

/** For a request whose answer says nothing. */
export const NO_REPLY = z.unknown();

/** What a page gives with the request. */
export type RequestArguments<Request extends BridgeRequest> =
  undefined extends z.input<Request["payload"]>
    ? readonly [payload?: ReadonlyDeep<z.input<Request["payload"]>>]
    : readonly [payload: ReadonlyDeep<z.input<Request["payload"]>>];
/** What the main process answers. */
export type RequestAnswer<Request extends BridgeRequest> = ReadonlyDeep<z.input<Request["reply"]>>;
/** The same as a page reads it. */
export type RequestReply<Request extends BridgeRequest> = z.output<Request["reply"]>;

import { z } from "zod";
import type { AnySchema } from "../../values/any-schema";
import type { ReadonlyDeep } from "../../values/readonly-deep";
import type { PushMember, RequestMember } from "../channels";

// What goes over the bridge, a file a subject: requests of the page, and pushes, which the main process sends by itself.
// The bridge's members, the page and the main process all take their types from here.

interface Entry {
  /** Without it nothing goes with the request. */
  readonly payload?: AnySchema;
  readonly reply: AnySchema;
}

export interface BridgeRequest<Payload extends AnySchema = AnySchema, Reply extends AnySchema = AnySchema> {
  /** The member of the bridge that sends it. */
  readonly member: RequestMember;
  readonly payload: Payload;
  readonly reply: Reply;
}

type RequestOf<Own extends Entry> = BridgeRequest<
  Own extends { readonly payload: infer Payload extends AnySchema } ? Payload : z.ZodUndefined,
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

/** Something that the main process tells every page by itself. */
export interface BridgePush<Body extends AnySchema = AnySchema> {
  /** The member of the bridge that brings it. */
  readonly member: PushMember;
  readonly body: Body;
}

/** The pushes of a subject: what each says, by the bridge members that bring them. */
export function definePushes<const Table extends { readonly [Member in PushMember]?: AnySchema }>(
  table: Table,
): { readonly [Member in keyof Table]: Table[Member] extends AnySchema ? BridgePush<Table[Member]> : never } {
  const pushes = Object.entries(table).map(([member, body]) => [member, { member, body }]);
  return Object.fromEntries(pushes);
}

/** What the main process sends. */
export type PushBody<Push extends BridgePush> = ReadonlyDeep<z.input<Push["body"]>>;

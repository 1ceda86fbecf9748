/*
 * Looks up a record's source in `marketplace_sources`, following at most one reference to another
 * record there. Both the reference and the record it leads to must match the account's
 * organization and user.
 */
import type { MarketplacePublisher } from "@mivo/shared/marketplace/export";
import {
  type MarketplaceSourceRecord,
  MarketplaceSourceRecordSchema,
  MarketplaceSourceRefSchema,
} from "@mivo/shared/marketplace/install";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";

/** Where an installed coworker or task came from; null for one of the person's own making. */
export async function readMarketplaceSource(
  tools: RuntimeCaller,
  recordId: string,
  account: MarketplacePublisher,
  signal: AbortSignal,
): Promise<MarketplaceSourceRecord | null> {
  // A failed call and an aborted signal both give null, which neither schema check turns into a
  // source, so the caller cannot tell them from a missing record.
  const read = async (id: string): Promise<unknown> => {
    const given = { collection: "marketplace_sources", id } as const;
    const found = await tools.call(recordTools.records_get, given, { signal });
    return found.ok && !signal.aborted ? found.data.value : null;
  };
  const isOwn = (record: MarketplacePublisher) =>
    record.organization_id === account.organization_id && record.user_id === account.user_id;

  const value = await read(recordId);
  const reference = MarketplaceSourceRefSchema.safeParse(value).data;
  // Another account's reference ends the search before its target is read.
  if (reference && !isOwn(reference)) return null;
  const source = MarketplaceSourceRecordSchema.safeParse(
    reference ? await read(reference.source_id) : value,
  ).data;
  return source && isOwn(source) ? source : null;
}

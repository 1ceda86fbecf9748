import { realpathSync } from "node:fs";
import { join } from "node:path";
import type { ExportItem, MarketplacePublisher } from "@mivo/shared/marketplace/export";
import { PackageFault } from "@mivo/shared/marketplace/package";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { RuntimeContext } from "../context";
import { coworkerFolder, isRealFolder } from "../folders/own-folders";

/** A coworker or trained task that its owner may publish. */
export interface Item extends ExportItem {
  /** Its real path. */
  readonly folder: string;
  readonly name: string;
  /** The trained task's own; null for a coworker. */
  readonly skill: string | null;
  readonly published: Coworker["marketplace"];
  readonly submission: Coworker["marketplace_submission"];
}

const collectionOf = ({ kind }: ExportItem) => (kind === "coworker" ? "coworkers" : "trained_tasks");

type Sources = Pick<RuntimeContext, "directory" | "records">;

/** Null for an item that is not there, or not this person's. Fails with a `PackageFault` where it has no files. */
export function findItem(
  { directory, records }: Sources,
  item: ExportItem,
  owner: MarketplacePublisher,
): Item | null {
  const record = records.read(collectionOf(item), item.id)?.value;
  if (record?.user_id !== owner.user_id || record.organization_id !== owner.organization_id) return null;

  const skill = "skill" in record ? record.skill : null;
  const coworker = coworkerFolder(realpathSync(directory), "skill" in record ? record.coworker_id : item.id);
  const path =
    skill === null ? [coworker] : [coworker, join(coworker, "skills"), join(coworker, "skills", skill)];
  if (!path.every(isRealFolder)) throw new PackageFault("package_content", "Nothing is written about it yet");
  return {
    kind: item.kind,
    id: item.id,
    skill,
    folder: path.at(-1) ?? coworker,
    name: "name" in record ? record.name : record.skill,
    published: record.marketplace,
    submission: record.marketplace_submission,
  };
}

/** Keeps in the item's record how far its publication is; undefined removes a member. */
export function notePublication(
  { records }: Pick<Sources, "records">,
  item: ExportItem,
  changes: Pick<Coworker, "marketplace" | "marketplace_submission">,
): void {
  records.change(collectionOf(item), item.id, (value) => ({ ...value, ...changes }));
}

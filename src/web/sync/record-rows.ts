import type { RecordRow } from "@mivo/shared/records/local-copy";

export const recordRowKey = ({ collection, id }: Pick<RecordRow, "collection" | "id">): string =>
  `${collection}\0${id}`;

/** Puts the row in, unless a later version is there already; gives the one that is there now. */
export function keepNewerRow(rows: Map<string, RecordRow>, row: RecordRow): RecordRow {
  const key = recordRowKey(row);
  const known = rows.get(key);
  if (known && known.version > row.version) return known;
  rows.set(key, row);
  return row;
}

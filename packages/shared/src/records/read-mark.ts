import { z } from "zod";
import { isLater, type Moment } from "../runtime/protocol/events";

/** Up to where the person has read: in records of earlier versions only what the clock showed then. */
export const ReadPlaceSchema = z.int().positive().optional();

interface ReadMarked {
  readonly last_read_at?: number | null | undefined;
  readonly last_read_place?: number | undefined;
}

/** Null: they have never read it. */
export const readUpTo = ({ last_read_at: at, last_read_place: place }: ReadMarked): Moment | null =>
  at === undefined || at === null ? null : { at, place };

export const readMark = ({ at, place }: Moment) => ({
  last_read_at: at,
  ...(place !== undefined && { last_read_place: place }),
});

/** A read mark never goes back. */
export function mergeReadMark(local: ReadMarked, server: ReadMarked): Partial<ReturnType<typeof readMark>> {
  const [ours, theirs] = [readUpTo(local), readUpTo(server)];
  const latest = ours && theirs ? (isLater(ours, theirs) ? ours : theirs) : (ours ?? theirs);
  return latest ? readMark(latest) : {};
}

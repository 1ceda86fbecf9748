import { z } from "zod";
import { chatProposalFields } from "./chat";
import type { ProposalEntries } from "./onboarding-proposals";

type ProposalEntry = ProposalEntries[string];
type Handover = NonNullable<ProposalEntry["handover"]>;
type HandoverMember = NonNullable<Handover["members"]>[string];
type Fields = Readonly<Record<string, unknown>>;

/** Both lists without duplicates, the first one's elements first. */
export const union = <T>(first: readonly T[], second: readonly T[]): T[] => [
  ...new Set([...first, ...second]),
];

const KeysSchema = z.array(z.string());

/**
 * The value with what the other side knows of the chat's proposal cards. What was done or accepted on either side
 * stays so; a field that the other side lacks or holds in no valid form stays as it is.
 */
export function mergeProposalState<T extends Fields>(value: T, other: Fields): T {
  const merged: Record<string, unknown> = { ...value };

  const moves = chatProposalFields.onboarding_moves;
  const theirMoves = moves.safeParse(other.onboarding_moves).data;
  if (theirMoves)
    merged.onboarding_moves = { ...moves.safeParse(value.onboarding_moves).data, ...theirMoves };

  for (const field of ["onboarding_move_dismissed", "onboarding_dismissed"]) {
    const theirs = KeysSchema.safeParse(other[field]).data;
    if (theirs) merged[field] = union(theirs, KeysSchema.safeParse(value[field]).data ?? []);
  }

  const entries = chatProposalFields.onboarding_apply;
  const theirEntries = entries.safeParse(other.onboarding_apply).data;
  if (theirEntries) {
    const ours = entries.safeParse(value.onboarding_apply).data ?? {};
    merged.onboarding_apply = {
      ...ours,
      ...mapValues(theirEntries, (theirs, id) => mergeEntry(ours[id], theirs)),
    };
  }
  return merged as T;
}

const mapValues = <V, R>(record: Readonly<Record<string, V>>, map: (value: V, key: string) => R) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));

function mergeEntry(mine: ProposalEntry | undefined, theirs: ProposalEntry): ProposalEntry {
  if (!mine) return theirs;
  const isDone = theirs.status === "applied" || theirs.status === "removed";
  const handover = mergeHandover(mine.handover, theirs.handover);
  const outcome = mergeDelivery(mine.outcome, theirs.outcome);
  return { ...(isDone ? theirs : mine), ...(handover && { handover }), ...(outcome && { outcome }) };
}

/** The other side's delivery, accepted if either side knows that this very message was. */
function mergeDelivery<D extends { readonly key: string; readonly accepted: boolean }>(
  mine: D | undefined,
  theirs: D | undefined,
): D | undefined {
  if (!mine || !theirs) return theirs ?? mine;
  return { ...theirs, accepted: theirs.accepted || (mine.accepted && mine.key === theirs.key) };
}

export function mergeHandover(
  mine: Handover | undefined,
  theirs: Handover | undefined,
): Handover | undefined {
  if (!mine || !theirs) return theirs ?? mine;
  if (mine.key !== theirs.key) return theirs;
  const members = {
    ...mine.members,
    ...mapValues(theirs.members ?? {}, (member, name) => mergeHandoverMember(mine.members?.[name], member)),
  };
  const delivery = mergeDelivery(mine.delivery, theirs.delivery);
  return {
    ...mine,
    ...theirs,
    ...laterAttempt(mine, theirs),
    ...(Object.keys(members).length > 0 && { members }),
    ...(delivery && { delivery }),
  };
}

export function mergeHandoverMember(
  mine: HandoverMember | undefined,
  theirs: HandoverMember,
): HandoverMember {
  if (mine?.key !== theirs.key) return theirs;
  return { ...mine, ...theirs, ...laterAttempt(mine, theirs) };
}

type Attempted = Pick<HandoverMember, "spawn" | "attempt">;

/** My own start of the session, if it is a later one than the other side knows. */
function laterAttempt(mine: Attempted, theirs: Attempted): Attempted {
  if ((mine.attempt ?? 0) <= (theirs.attempt ?? 0)) return {};
  return { spawn: mine.spawn, attempt: mine.attempt };
}

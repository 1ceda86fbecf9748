/*
 * Checks a coworker's proposed changes to limits against the limits that hold where the chat is,
 * and stores them with the chat for the person to decide on. Each change is first tied to the
 * stored limit it means, then the whole is validated, and only then is the chat written, so a
 * refusal leaves it untouched.
 */
import { randomUUID } from "node:crypto";
import {
  canHoldLimitProposal,
  type LimitChange,
  type LimitProposal,
  LimitProposalSchema,
} from "@mivo/shared/records/limit-change";
import type { ChatPlace } from "../connectors/chat-connectors";
import type { RuntimeContext } from "../context";
import type { StoredLimit } from "../limits/binding-limits";
import { refuse } from "../refusal";
import { addToChat, readChat } from "./card";

type Context = Pick<RuntimeContext, "records" | "limits">;

/** Puts the changes before the person, in the chat where they spoke of them. The limits stay as they are. */
export function proposeLimitChanges(
  context: Context,
  place: ChatPlace | null,
  proposed: LimitProposal,
): void {
  const { scope } = proposed;
  const chat = place && readChat(context.records, place.id);
  if (!place || !chat || !canHoldLimitProposal(chat, scope))
    refuse(
      "invalid_state",
      `This chat is not about ${scope === "project" ? "a project's" : "your"} limits. The person can change them in Mivo, under Limits, or with "Ask to change".`,
    );
  const owner = scope === "project" ? place.project_id : place.coworker_id;
  // Limits of the other scope may hold here too; for "project" just those with this project's id
  // can be changed.
  const own = context.limits.of(place).filter(({ value }) => value[`${scope}_id`] === owner);
  // Runs parallel to the changes, with null for an addition; the lists below rely on the same
  // index.
  const known = proposed.changes.map((change) => (change.kind === "add" ? null : findLimit(own, change.id)));
  const changes = proposed.changes.map(
    (change, index): LimitChange =>
      change.kind === "add" ? change : { ...change, id: known[index]?.id ?? change.id },
  );
  // Validated after the texts were replaced by ids, so naming one limit by its id and again by its
  // text shows up as the same limit twice.
  const limit_proposal = LimitProposalSchema.safeParse({ scope, changes }).data;
  if (!limit_proposal) refuse("invalid_params", "Each limit can change only once", { field: "changes" });
  addToChat(context.records, place.id, (current) => ({
    ...current,
    limit_proposal,
    limit_proposal_keys: known.map((limit) => limit?.id ?? randomUUID()),
    limit_proposal_before: known.map(
      (limit) => limit && { text: limit.value.text, mode: limit.value.mode ?? "enforced" },
    ),
    // What was saved before says nothing of this one.
    limit_change_saved: false,
  }));
}

/** Coworkers are told of limits by their texts. */
function findLimit(limits: readonly StoredLimit[], wanted: string): StoredLimit {
  const text = wanted.trim();
  const found =
    limits.find(({ id }) => id === wanted) ?? limits.find(({ value }) => value.text.trim() === text);
  const all = limits.map(({ id, value }) => `${value.text} (${id})`).join("; ") || "none";
  return found ?? refuse("path_not_found", `There is no such limit: ${wanted}. There are: ${all}`);
}

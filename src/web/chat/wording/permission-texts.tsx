import type { FolderConfirmation } from "@mivo/shared/runtime/protocol/enums";
import type { ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { I18n } from "../../i18n/use-i18n";
import { useHardLimits } from "../../stores/records";
import { NavLink } from "../../ui/nav-link";
import type { PermissionRecord } from "../transcript/model/model";
import { commandActionsText, homeOf } from "./ask-text";
import {
  kindFactValues,
  type permissionApprovedKey,
  permissionDeniedKey,
  type permissionUnansweredKey,
} from "./step-keys";

type Text = I18n["text"];

const NOTE = "m-0 wrap-anywhere text-secondary";

/** Under a limit, one yes to a step on the person's screen covers those that follow in the same turn. */
const coversTurn = ({ ask, limitId }: Pick<PermissionRecord, "ask" | "limitId">) =>
  limitId !== undefined && ask.type === "computer";

/** Names the hard limit that asked, and says how far a yes goes. */
export function PermissionLimitNote({
  asked,
  agent,
  text,
}: {
  readonly asked: Pick<PermissionRecord, "ask" | "limitId">;
  readonly agent: string;
  readonly text: Text;
}) {
  const limit = useHardLimits().find(({ id }) => id === asked.limitId);
  return (
    <>
      {limit && (
        <p className={NOTE}>
          {text(
            // What surely breaks one that always holds is refused, and not asked about.
            limit.value.mode === "enforced" ? "chat.permission.mayBreak" : "chat.permission.limit",
            { limit: limit.value.text },
          )}
        </p>
      )}
      {coversTurn(asked) && <p className={NOTE}>{text("chat.permission.coversTurn", { agent })}</p>}
    </>
  );
}

export const folderConfirmationTitle = ({ action, folder }: FolderConfirmation, text: Text): string =>
  text(`chat.folderConfirmation.${action}.title`, { folder });

export function FolderConfirmationBody({
  confirmation: { action },
  text,
}: {
  readonly confirmation: FolderConfirmation;
  readonly text: Text;
}) {
  return <p className={NOTE}>{text(`chat.folderConfirmation.${action}.body`)}</p>;
}

export const joinLines = (first: string, second: string): string =>
  first === "" ? second : `${first}\n${second}`;

/** What the person asked for instead, unless it shows as a message anyway. */
export function PermissionInsteadNote({
  permission: { instead },
  text,
}: {
  readonly permission: Pick<PermissionRecord, "instead">;
  readonly text: Text;
}) {
  if (!instead || instead.echoed) return null;
  return <p className={NOTE}>{text("chat.permission.youSaid", { text: instead.text })}</p>;
}

/** Stands for the texts of one answer: to a yes, a no or none. */
type AnswerKey = typeof permissionApprovedKey | typeof permissionDeniedKey | typeof permissionUnansweredKey;

/** What became of a request, and what it was about. */
export function answeredText(
  keyOf: AnswerKey,
  { kind, facts, ask }: Pick<PermissionRecord, "kind" | "facts" | "ask">,
  text: Text,
): string {
  const actions = commandActionsText(ask, text, homeOf(facts.project));
  return text(keyOf(kind), {
    ...kindFactValues(kind, facts),
    told: actions === "" ? "no" : "yes",
    actions,
  });
}

export function deniedPermissionSummary({
  permission,
  text,
  time,
}: {
  readonly permission: Pick<PermissionRecord, "settled" | "instead" | "kind" | "facts" | "ask">;
  readonly text: Text;
  readonly time: string;
}): string {
  if (permission.settled) return text("chat.step.settledAt", { time });
  if (permission.instead) return text("chat.step.deniedInsteadAt", { time });
  return answeredText(permissionDeniedKey, permission, text);
}

/** A quiet link in a note about what a coworker learned. */
export function HistoryNoteLink({
  track,
  href,
  children,
}: {
  readonly track: MessageKey;
  readonly href: string;
  readonly children: ReactNode;
}) {
  return (
    <NavLink href={href} track={track} className="wrap-anywhere text-secondary">
      {children}
    </NavLink>
  );
}

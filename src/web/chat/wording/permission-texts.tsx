import type { FolderConfirmation } from "@mivo/shared/runtime/protocol/enums";
import type { ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { I18n } from "../../i18n/use-i18n";
import { useHardLimits } from "../../stores/records";
import { NavLink } from "../../ui/nav-link";
import type { PermissionRecord } from "../transcript/model/model";
import { kindFactValues, permissionDeniedKey } from "./step-keys";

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
      {limit && <p className={NOTE}>{text("chat.permission.limit", { limit: limit.value.text })}</p>}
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

export function deniedPermissionSummary({
  permission: { settled, instead, kind, facts },
  text,
  time,
}: {
  readonly permission: Pick<PermissionRecord, "settled" | "instead" | "kind" | "facts">;
  readonly text: Text;
  readonly time: string;
}): string {
  if (settled) return text("chat.step.settledAt", { time });
  if (instead) return text("chat.step.deniedInsteadAt", { time });
  return text(permissionDeniedKey(kind), kindFactValues(kind, facts));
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

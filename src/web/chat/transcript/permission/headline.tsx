import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import type { ReactNode } from "react";
import type { I18n } from "../../../i18n/use-i18n";
import { askText, homeOf } from "../../wording/ask-text";
import { folderConfirmationTitle } from "../../wording/permission-texts";
import { kindTextValues, permissionAskKey } from "../../wording/step-keys";
import type { PermissionRecord } from "../model/model";

type Text = I18n["text"];

/** Who asks, as the texts name them. */
export const askerOf = ({ helper }: Pick<PermissionRecord, "helper">, agent: string, text: Text) =>
  helper ? text("chat.helper.asker", { agent }) : agent;

type HeadedThing = Pick<PermissionRecord, "kind" | "facts" | "ask" | "folderConfirmation">;

/** What is asked for, in a sentence; `asker` is who asks. */
export function headlineOf(item: HeadedThing, asker: string, text: Text): ReactNode {
  // What the person says yes to is a stranger's words, and has to read as it is.
  const { facts, ask, folderConfirmation } = withAllHiddenShown({
    facts: item.facts,
    ask: item.ask,
    folderConfirmation: item.folderConfirmation,
  });
  if (folderConfirmation) return folderConfirmationTitle(folderConfirmation, text);
  if (ask.type === "count") return text(permissionAskKey(item.kind), kindTextValues(item.kind, asker, facts));
  return askText(ask, asker, text, homeOf(facts.project));
}

interface PermissionHeadlineProps {
  readonly permission: PermissionRecord;
  readonly agent: string;
  readonly text: Text;
}

export const PermissionHeadline = ({ permission, agent, text }: PermissionHeadlineProps) =>
  headlineOf(permission, askerOf(permission, agent, text), text);

import type { I18n } from "../../i18n/use-i18n";
import { kindTextValues, permissionBlockedKey } from "../wording/step-keys";
import type { LimitRefusal } from "./model/model";
import { PermissionPrompt } from "./permission/prompt";

interface LimitsBlockedCardProps {
  readonly refusal: LimitRefusal;
  readonly agent: string;
  readonly text: I18n["text"];
  /** Leads to where the limit stands. */
  readonly limitsHref: string;
}

/** One of the chat's limits stopped the coworker. */
export function LimitsBlockedCard({ refusal, agent, text, limitsHref }: LimitsBlockedCardProps) {
  const { limit, kind, facts } = refusal;
  return (
    <PermissionPrompt
      state="blocked"
      title={text("chat.blocked.title", { limit })}
      detail={text(permissionBlockedKey(kind), kindTextValues(kind, agent, facts))}
      limits={{ label: text("chat.blocked.seeLimits"), href: limitsHref }}
    />
  );
}

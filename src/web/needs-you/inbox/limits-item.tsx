import type { I18n } from "../../i18n/use-i18n";
import { LimitProposalCard } from "../../limits/proposals/card";
import { chatHash } from "../../router/hashes";
import { LINK_BUTTON_CLASSES } from "../../ui/button";
import { NavLink } from "../../ui/nav-link";
import type { ProposedLimits } from "../waiting";

interface LimitsItemProps {
  readonly item: ProposedLimits;
  readonly i18n: I18n;
}

/** Other limits, for the person to save or to decline. */
export const LimitsItem = ({ item: { chatId }, i18n: { text } }: LimitsItemProps) => (
  <div className="flex flex-col items-start gap-space-10 *:first:w-full">
    {/* The list sees to it where the keyboard goes on. */}
    <LimitProposalCard sessionId={chatId} onDecided={() => {}} />
    <NavLink href={chatHash(chatId)} track="needsYou.openChat" className={LINK_BUTTON_CLASSES}>
      {text("needsYou.openChat")}
    </NavLink>
  </div>
);

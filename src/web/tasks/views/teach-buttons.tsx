/*
 * Offers a button that starts teaching the coworker and a link to its profile. While the teaching
 * hook reports `pending`, the button is disabled, so further clicks cannot start it again. The
 * link stays usable throughout, as it depends on nothing but the coworker's id and name.
 */
import { useTeachTask } from "../../actions/teach-chat";
import { useI18n } from "../../i18n/use-i18n";
import { coworkerRoute } from "../../router/hashes";
import { Button, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";

interface TeachButtonsProps {
  readonly coworkerId: string;
  /** The coworker's name. */
  readonly agent: string;
}

/** The ways to have a coworker learn more, and to see all that it knows. */
export function TeachButtons({ coworkerId, agent }: TeachButtonsProps) {
  const { text } = useI18n();
  const { pending, teach } = useTeachTask(coworkerId, agent);
  return (
    <div className="flex flex-wrap items-center gap-x-space-14 gap-y-space-8">
      <Button variant="secondary" size="sm" track="skills.teach.start" disabled={pending} onClick={teach}>
        <Icon name="plus" size={14} />
        {text("skills.teach.start")}
      </Button>
      <NavLink
        href={coworkerRoute(coworkerId)}
        track="chat.viewProfile"
        className={`min-w-0 ${LINK_BUTTON_CLASSES}`}
      >
        {text("chat.viewProfile", { agent })}
      </NavLink>
    </div>
  );
}

import type { ReactNode } from "react";
import { useStillStartingText } from "../../ui/waits";
import { STATUS_ROW } from "../transcript/scroll";
import { TypingIndicator } from "../transcript/status-lines";
import { StatusWithAction } from "../transcript/status-with-action";

export interface WorkInProgress {
  /** null while it waits for the person, who sees what for. */
  readonly label: string | null;
  /** The session is not there yet. */
  readonly starting: boolean;
  /** Stands beside the line. */
  readonly action: ReactNode;
}

/** What the coworker does just now, in line with what it says. */
export function WorkingIndicator({ label, starting, action }: WorkInProgress) {
  const stillStarting = useStillStartingText(starting);
  return (
    <div {...STATUS_ROW} className="pl-[calc(var(--spacing-avatar-md)+var(--spacing-space-10))]">
      {label === null ? (
        action
      ) : (
        <StatusWithAction action={action}>
          <TypingIndicator label={stillStarting ?? label} />
        </StatusWithAction>
      )}
    </div>
  );
}

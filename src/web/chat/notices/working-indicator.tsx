import type { ReactNode } from "react";
import { useStillStartingText } from "../../ui/waits";
import { TypingIndicator } from "../transcript/status-lines";
import { StatusWithAction } from "../transcript/status-with-action";

interface WorkingIndicatorProps {
  readonly label: string;
  /** The session is not there yet. */
  readonly starting: boolean;
  /** Stands beside the line. */
  readonly action: ReactNode;
}

/** What the coworker does just now. */
export function WorkingIndicator({ label, starting, action }: WorkingIndicatorProps) {
  const stillStarting = useStillStartingText(starting);
  return (
    <StatusWithAction action={action}>
      <TypingIndicator label={stillStarting ?? label} />
    </StatusWithAction>
  );
}

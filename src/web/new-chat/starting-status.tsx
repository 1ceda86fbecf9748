import { type ReactNode, useState } from "react";
import { WorkingIndicator } from "../chat/notices/working-indicator";
import { StartingIndicator } from "../chat/transcript/status-lines";
import { useI18n } from "../i18n/use-i18n";
import { useDiscoveryDelayed } from "../stores/harnesses";

interface StartingStatusProps {
  /** The AI app that starts; "" where that is still open. */
  readonly engine: string;
  readonly waitsForLimits: boolean;
  readonly action: ReactNode;
  /** Gives up the start that takes so long, for another one. */
  readonly onRestart: () => void;
}

/** Says how far a chat has come that is about to begin. */
export function StartingStatus({ engine, waitsForLimits, action, onRestart }: StartingStatusProps) {
  const { text } = useI18n();
  const isDelayed = useDiscoveryDelayed();
  const [attempt, setAttempt] = useState(0);
  const delay = isDelayed ? text("engines.discovery.memoryDelay") : undefined;
  if (engine === "antigravity" && !waitsForLimits)
    return (
      <StartingIndicator
        key={attempt}
        active
        chatStart
        {...(delay !== undefined && { startingLabel: delay })}
        action={action}
        onRetry={() => {
          setAttempt(attempt + 1);
          onRestart();
        }}
      />
    );
  const label = text(waitsForLimits ? "limits.compile.loading" : "chat.composer.sending");
  return <WorkingIndicator label={delay ?? label} starting={delay === undefined} action={action} />;
}

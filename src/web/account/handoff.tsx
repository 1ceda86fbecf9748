import { useI18n } from "../i18n/use-i18n";
import { useAccountFlow } from "../stores/account";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { cancelHandoff, reopenHandoff } from "./operations";

/** Whether the browser is being opened for this, or the person goes on there already. */
export function useHandoffPhase(key: string): "opening" | "waiting" | null {
  const { active } = useAccountFlow();
  return active?.key === key ? active.phase : null;
}

export function HandoffSpinner() {
  return <Icon name="loader" size={14} className="animate-spin text-accent-text" />;
}

/** For a person who has something to finish in the browser. */
export function HandoffActions({ onCancel }: { readonly onCancel?: () => void }) {
  const { text } = useI18n();
  return (
    <div className="flex flex-wrap gap-space-8">
      <Button variant="secondary" track="handoff.openAgain" onClick={() => void reopenHandoff()}>
        {text("handoff.openAgain")}
      </Button>
      <Button
        variant="ghost"
        track="common.cancel"
        onClick={() => {
          void cancelHandoff();
          onCancel?.();
        }}
      >
        {text("common.cancel")}
      </Button>
    </div>
  );
}

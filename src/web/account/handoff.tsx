import { useI18n } from "../i18n/use-i18n";
import { useAccountFlow } from "../stores/account";
import { Button } from "../ui/button";
import { CopyButton } from "../ui/copy-button";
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

/** For a person whose system has opened no browser. It has its place from the start, so that no button moves when it comes. */
export function HandoffAddress() {
  const { text } = useI18n();
  const address = useAccountFlow().active?.address ?? null;
  return (
    <div
      className={`flex w-full flex-col items-center gap-space-10 ${address === null ? "invisible" : ""}`}
      role="status"
    >
      <p className="text-balance text-secondary">{text("handoff.noBrowser")}</p>
      <code className="w-full select-all truncate rounded-md bg-raised px-space-10 py-space-6 font-mono text-mono">
        {address ?? "\u00a0"}
      </code>
      <CopyButton label="handoff.copyAddress" content={address ?? ""} />
    </div>
  );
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

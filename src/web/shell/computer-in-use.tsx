import { useState } from "react";
import { stopChat } from "../chat/delivery/stop";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { coworkersStore, findChat } from "../stores/records";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { PageSign } from "../ui/page-signs";

/** Says that a coworker uses the computer, and stops them at once. */
export function ComputerInUse({ session }: { readonly session: string }) {
  const { text } = useI18n();
  const [isStopping, setIsStopping] = useState(false);
  const coworkers = useStore(coworkersStore);
  const chat = findChat(session);
  const coworker = coworkers.find(({ id }) => id === chat?.value.coworker_id);
  async function stop() {
    setIsStopping(true);
    await stopChat(chat?.id ?? session, session, "person");
    setIsStopping(false);
  }
  return (
    <PageSign withButton>
      <Icon name="monitor" size={14} className="text-accent-text" />
      <span className="min-w-0 truncate text-primary">
        {coworker
          ? text("chat.computerUse.inUseBy", { teammate: coworker.value.name })
          : text("chat.computerUse.inUse")}
      </span>
      <Button
        variant="secondary"
        size="sm"
        track="chat.computerUse.stop"
        busy={isStopping}
        keepFocusWhileBusy
        onClick={() => void stop()}
      >
        {text("chat.computerUse.stop")}
      </Button>
    </PageSign>
  );
}

import { useState } from "react";
import { stopChat } from "../chat/delivery/stop";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { coworkersStore, findChat } from "../stores/records";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { useNarrowWindow } from "../ui/window-size";

/** Says that a coworker uses the computer, and stops them at once. It lies over the page, so that nothing moves for it. */
export function ComputerInUse({ session }: { readonly session: string }) {
  const { text } = useI18n();
  const [isStopping, setIsStopping] = useState(false);
  // Beside a title and the window's buttons there has to be room.
  const belowHeader = useNarrowWindow();
  const coworkers = useStore(coworkersStore);
  const chat = findChat(session);
  const coworker = coworkers.find(({ id }) => id === chat?.value.coworker_id);
  async function stop() {
    setIsStopping(true);
    await stopChat(chat?.id ?? session, session, "person");
    setIsStopping(false);
  }
  return (
    <div className="pointer-events-none relative z-(--z-bar) flex h-0 justify-center px-space-16">
      <div
        role="status"
        className={`mivo-no-drag pointer-events-auto flex h-max min-h-control min-w-0 items-center gap-space-8 rounded-lg border border-strong bg-overlay py-space-4 pr-space-4 pl-space-12 text-small shadow-overlay ${belowHeader ? "mt-[calc(var(--spacing-header)+var(--spacing-space-8))]" : "mt-space-8"}`}
      >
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
      </div>
    </div>
  );
}

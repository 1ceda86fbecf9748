import { type DragEvent, type ReactNode, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { trackUsage } from "../../telemetry/usage";
import { Icon } from "../../ui/icon";
import { useReadOnly } from "../../ui/read-only";
import { attachFiles } from "./attach";

interface ComposerDropZoneProps {
  readonly className: string;
  /** The draft that takes the files; null where nothing can be attached. */
  readonly draftId: string | null;
  readonly children: ReactNode;
}

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

/** During a call there is no message to which a file could be attached. */
const isInCall = ({ currentTarget }: DragEvent) => currentTarget.querySelector("[data-in-call]") !== null;

/** Takes files that are dropped anywhere on a chat. */
export function ComposerDropZone({ className, draftId, children }: ComposerDropZoneProps) {
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  /** Each element that the pointer enters says so, and each one that it leaves. */
  const [depth, setDepth] = useState(0);
  if (draftId === null || isReadOnly) return <div className={className}>{children}</div>;
  const when = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    if (isInCall(event)) event.dataTransfer.dropEffect = "none";
    else handle(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the attach menu offers the same without a pointer.
    <div
      className={className}
      onDragEnter={when(() => setDepth((count) => count + 1))}
      onDragLeave={when(() => setDepth((count) => Math.max(0, count - 1)))}
      onDragOver={when(() => {})}
      onDrop={when(({ dataTransfer }) => {
        setDepth(0);
        trackUsage("action", "composer.attach.drop");
        attachFiles(draftId, [...dataTransfer.files]);
      })}
    >
      {children}
      {depth > 0 && (
        <div
          aria-hidden="true"
          className="pointer-events-none absolute inset-space-8 z-(--z-bar) flex flex-col items-center justify-center gap-space-8 rounded-xl border-2 border-focus-ring border-dashed bg-overlay/90 font-semibold text-body"
        >
          <Icon name="folder-plus" size={28} />
          {text("composer.attach.drop")}
        </div>
      )}
    </div>
  );
}

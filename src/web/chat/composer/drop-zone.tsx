import { type DragEvent, type ReactNode, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { trackUsage } from "../../telemetry/usage";
import { Icon } from "../../ui/icon";
import { useReadOnly } from "../../ui/read-only";

interface ComposerDropZoneProps {
  /** Undefined where nothing can be attached. */
  readonly onDrop: ((files: readonly File[]) => void) | undefined;
  /** What is dropped now is lost, but does not replace the page. */
  readonly disabled?: boolean;
  readonly className?: string;
  readonly children: ReactNode;
}

const carriesFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes("Files");

/** Takes files that are dropped anywhere on a chat. */
export function ComposerDropZone({ onDrop, disabled = false, className, children }: ComposerDropZoneProps) {
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  /** Elements inside each other that the files are over: the outer one is left after the inner was entered. */
  const [depth, setDepth] = useState(0);
  if (!onDrop || isReadOnly) return <div className={className}>{children}</div>;
  const forFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (carriesFiles(event)) handle(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the attach button does the same for everybody.
    <div
      className={`relative ${className ?? ""}`}
      onDragEnter={forFiles(() => setDepth((entered) => entered + 1))}
      onDragLeave={forFiles(() => setDepth((entered) => Math.max(0, entered - 1)))}
      onDragOver={forFiles((event) => event.preventDefault())}
      onDrop={forFiles((event) => {
        event.preventDefault();
        setDepth(0);
        if (disabled) return;
        trackUsage("action", "composer.attach.drop");
        onDrop([...event.dataTransfer.files]);
      })}
    >
      {children}
      {depth > 0 && (
        <div
          aria-hidden="true"
          className="pointer-events-none absolute inset-space-8 z-1 flex flex-col items-center justify-center gap-space-8 rounded-xl border-2 border-accent border-dashed bg-canvas/90 text-small"
        >
          <Icon name="folder-plus" size={24} />
          {text("composer.attach.drop")}
        </div>
      )}
    </div>
  );
}

import { createContext, type ReactNode, useCallback, useContext, useRef } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { HiddenFileInput } from "../../ui/file-input";
import { attachFiles } from "./attach";

const AttachmentOfferContext = createContext<(() => void) | null>(null);

/** Lets the person choose files for the chat's next message; null where nothing can be attached. */
export const useAttachmentOffer = () => useContext(AttachmentOfferContext);

interface AttachmentOfferProviderProps {
  /** Null where nothing can be attached. */
  readonly draftId: string | null;
  readonly children: ReactNode;
}

export function AttachmentOfferProvider({ draftId, children }: AttachmentOfferProviderProps) {
  const { text } = useI18n();
  const picker = useRef<HTMLInputElement>(null);
  const pick = useCallback(() => picker.current?.click(), []);
  if (draftId === null) return children;
  return (
    <AttachmentOfferContext value={pick}>
      {children}
      <HiddenFileInput
        ref={picker}
        label={text("composer.attach.upload")}
        track="composer.attach.upload"
        multiple
        onFiles={(files) => attachFiles(draftId, files)}
      />
    </AttachmentOfferContext>
  );
}

interface FileRequestCardProps {
  /** The file that the coworker asks for, where it said so. */
  readonly name: string | undefined;
  readonly agent: string;
  /** Happens when the person goes to choose it. */
  readonly onChoose?: () => void;
}

/** A coworker cannot open a file and asks the person for it. */
export function FileRequestCard({ name, agent, onChoose }: FileRequestCardProps) {
  const { text } = useI18n();
  const pick = useAttachmentOffer();
  if (!pick) return null;
  const choose = () => {
    onChoose?.();
    pick();
  };
  const title =
    name === undefined ? text("chat.fileRequest.unnamedTitle") : text("chat.fileRequest.title", { name });
  return (
    <section
      aria-label={title}
      className="flex flex-col items-start gap-space-8 rounded-lg border border-subtle bg-surface p-space-14"
    >
      <h3 className="wrap-anywhere font-semibold text-body">{title}</h3>
      <p className="text-pretty text-secondary text-small">{text("chat.fileRequest.body", { agent })}</p>
      <Button variant="primary" track="composer.attach.upload" onClick={choose}>
        {text("composer.attach.upload")}
      </Button>
    </section>
  );
}

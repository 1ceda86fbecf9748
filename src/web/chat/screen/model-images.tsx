import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useState } from "react";
import { aiAppName } from "../../engines/apps/names";
import { MODEL_SEPARATOR } from "../../engines/models/label";
import { seesImages, visionModels } from "../../engines/models/vision";
import { useI18n } from "../../i18n/use-i18n";
import { navigate } from "../../router/router";
import { useDraftAttachments } from "../../stores/drafts";
import { useHarnesses } from "../../stores/harnesses";
import { useModelCatalogues } from "../../stores/models";
import { activeSessionOf, findChat, useSettings } from "../../stores/records";
import { setSendFailure } from "../../stores/send-queue";
import { useSessionStatus } from "../../stores/sessions";
import { Button } from "../../ui/button";
import { DropdownMenu } from "../../ui/menu";
import { useReadOnly } from "../../ui/read-only";
import { composerSending, useComposerSend } from "../composer/send";
import { useMovingTo } from "../delivery/continuation/under-way";
import { useOpenChat } from "../open/open-chat";
import { useModelChip } from "./model-chip";

/** The AI app refused a message for its pictures. */
export const isImageRefusal = (failure: { readonly code: string } | null): boolean =>
  failure?.code === "images_not_supported";

/** Says that the open chat's model does not see the pictures that go with the next message, and what helps. */
export function ImageRecoveryBanner() {
  const { text } = useI18n();
  const { chatId, activeId, draft, queue } = useOpenChat();
  const hasImages = useDraftAttachments(draft.id).some(({ uploaded }) => uploaded?.kind === "image");
  const { byHarness } = useModelCatalogues();
  const isReadOnly = useReadOnly();
  const isRefused = isImageRefusal(queue.failure);
  const refusing = isRefused ? refusingChat(queue.failure) : undefined;
  const [helped, setHelped] = useState(chatId);
  const movingTo = useMovingTo(refusing ?? helped);
  const concerned = refusing ?? (movingTo === null ? chatId : helped);
  const status = useSessionStatus(concerned === chatId ? activeId : activeSessionOf(concerned));
  if (!status || !hasImages || isReadOnly) return null;
  if (!isRefused && seesImages(byHarness.get(status.harness), status.model)) return null;
  if (movingTo !== null)
    return (
      <p role="status" className={CARD_CLASS}>
        {text("composer.imageRecovery.progress", { engine: aiAppName(movingTo || status.harness) })}
      </p>
    );
  return (
    <ImageRecoveryNotice
      chatId={concerned}
      status={status}
      refused={isRefused}
      onMove={() => setHelped(concerned)}
    />
  );
}

/** In a thread the message may have been for another coworker, whose AI app is another one. */
function refusingChat(failure: RuntimeErrorData | null): string | undefined {
  const session = failure?.details?.session_id;
  return typeof session === "string" ? findChat(session)?.id : undefined;
}

interface ImageRecoveryNoticeProps {
  /** The chat whose coworker does not see the pictures. */
  readonly chatId: string;
  readonly status: SessionStatus;
  /** The message was sent and waits; otherwise the person is still writing it. */
  readonly refused: boolean;
  /** That chat goes on with another AI app or model. */
  readonly onMove: () => void;
}

function ImageRecoveryNotice({ chatId, status, refused, onMove }: ImageRecoveryNoticeProps) {
  const { text } = useI18n();
  const open = useOpenChat();
  const { draft, writing } = open;
  const { choose } = useModelChip(chatId, status);
  const send = useComposerSend({ ...composerSending(open), beforeSend: writing.noteSent });
  const choices = visionModels(
    useHarnesses().harnesses,
    useModelCatalogues().byHarness,
    useSettings().engines,
  );

  const sendAgain = () => {
    setSendFailure(open.chatId, null);
    send();
  };
  const removeImages = () => {
    draft.setAttachments(draft.read().attachments.filter(({ uploaded }) => uploaded?.kind !== "image"));
    sendAgain();
  };
  const engine = aiAppName(status.harness);
  return (
    <div className={CARD_CLASS}>
      <p role="alert" className="min-w-0 flex-1 basis-aside">
        {text(choices.length > 0 ? "composer.imageRecovery.refused" : "composer.imageRecovery.unavailable", {
          engine,
        })}
      </p>
      {choices.length > 0 ? (
        <DropdownMenu
          variant="primary"
          above
          track="composer.imageRecovery.continue"
          label={text("composer.imageRecovery.continue")}
          caption={text("composer.imageRecovery.choices")}
          items={choices.map((choice) => ({
            id: `${choice.engine}/${choice.model}`,
            label: aiAppName(choice.engine) + MODEL_SEPARATOR + choice.name,
            track: "composer.imageRecovery.continue",
            onSelect() {
              onMove();
              choose(choice.engine, choice.model);
              // It goes out once the chat has moved.
              if (refused) sendAgain();
              else writing.resume();
            },
          }))}
        />
      ) : (
        <>
          <Button
            variant="primary"
            size="sm"
            track="composer.imageRecovery.removeAndSend"
            onClick={removeImages}
          >
            {text("composer.imageRecovery.removeAndSend")}
          </Button>
          <Button
            variant="secondary"
            size="sm"
            track="composer.imageRecovery.settings"
            onClick={() => navigate("#/settings/engines")}
          >
            {text("composer.imageRecovery.settings")}
          </Button>
        </>
      )}
    </div>
  );
}

const CARD_CLASS =
  "flex flex-wrap items-center gap-x-space-16 gap-y-space-8 rounded-lg border border-subtle bg-surface p-space-14 text-small";

import { isTrainingChat } from "@mivo/shared/records/chat";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { useState } from "react";
import { featureOff } from "../../device/bridge";
import { useModelChange } from "../../engines/models/change";
import { useI18n } from "../../i18n/use-i18n";
import { useSettings } from "../../stores/records";
import { ConfirmDialog } from "../../ui/dialog";
import { DropdownMenu } from "../../ui/menu";
import type { MenuEntry } from "../../ui/menu-items";
import { toggleErrorToast } from "../../ui/toasts";
import { continuationAllowsReplacement, continuationBlocksWork } from "../delivery/continuation/rules";
import { useContinuation } from "../delivery/continuation/store";
import { type ModeOutcome, saveChatMode } from "../delivery/mode/change";
import { modelChangeNeeded } from "../delivery/mode/fit-model";
import { useOpenChat } from "../open/open-chat";
import { useComposerFold } from "./footer-fold";

interface ModePickerProps {
  /** The coworker's name. */
  readonly agent: string;
  readonly mode: SessionMode;
  readonly disabled: boolean;
  /** The person has let the coworker act without asking here before. */
  readonly yoloConfirmed: boolean;
  readonly apply: (mode: SessionMode) => Promise<ModeOutcome>;
}

/** How freely a coworker may act in one chat. */
export function ModePicker({ agent, mode, disabled, yoloConfirmed, apply }: ModePickerProps) {
  const { text } = useI18n();
  const fold = useComposerFold();
  const [asks, setAsks] = useState(false);
  const choose = async (chosen: SessionMode) => {
    setAsks(false);
    toggleErrorToast((await apply(chosen)) !== "failed", { key: "settings.saveFailed" });
  };
  const offered: readonly SessionMode[] = featureOff("engineSettings") ? ["auto"] : ["auto", "yolo"];
  const items = offered.map(
    (offer): MenuEntry => ({
      label: text(`chat.mode.${offer}`),
      detail: text(`chat.mode.${offer}.body`, { agent }),
      track: `chat.mode.${offer}`,
      checked: offer === mode,
      onSelect() {
        if (offer === mode) return;
        if (offer === "yolo" && !yoloConfirmed) setAsks(true);
        else void choose(offer);
      },
    }),
  );
  return (
    <>
      <DropdownMenu
        variant="quiet"
        above
        icon="shield"
        iconOnly={fold.mode === "icon"}
        track={`chat.mode.${mode}`}
        label={text(`chat.mode.${mode}`)}
        caption={text("chat.mode.heading", { agent })}
        footnote={text("chat.mode.note")}
        disabled={disabled}
        items={items}
      />
      <ConfirmDialog
        open={asks}
        title={text("chat.mode.yoloConfirm.title", { agent })}
        body={text("chat.mode.yoloConfirm.body", { agent })}
        cancelLabel={text("common.cancel")}
        cancelTrack="common.cancel"
        confirmLabel={text("chat.mode.yoloConfirm.confirm")}
        confirmTrack="chat.mode.yoloConfirm.confirm"
        onCancel={() => setAsks(false)}
        onConfirm={() => void choose("yolo")}
      />
    </>
  );
}

/** The mode of the open chat. */
export function ChatModeControl() {
  const { chatId, chat, source } = useOpenChat();
  const { default_mode } = useSettings();
  const move = useContinuation(chatId);
  // The models that a session may not run depend on the one that it is changing to.
  useModelChange(chatId);
  if (!chat || chat.archived || isTrainingChat(chat)) return null;
  const wanted = chat.mode ?? default_mode;
  const { status } = source;
  const showsSession =
    status !== null && isOpenSessionState(status.state) && modelChangeNeeded(chatId, chat, wanted) === null;
  return (
    <ModePicker
      agent={source.agent}
      mode={showsSession ? status.mode : wanted}
      disabled={continuationBlocksWork(chatId) && !continuationAllowsReplacement(move)}
      yoloConfirmed={chat.yolo_confirmed === true}
      apply={(mode) => saveChatMode(chatId, mode)}
    />
  );
}

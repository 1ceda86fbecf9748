import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { AdvancedEngineSettings } from "../../engines/advanced-settings";
import { AntigravitySlowNote, AntigravityStartingNote } from "../../engines/antigravity-notes";
import { aiAppName } from "../../engines/apps/names";
import { EngineChip } from "../../engines/chip";
import { useEngineEligibility } from "../../engines/eligibility";
import { EngineMenu } from "../../engines/engine-menu";
import { FailedChoices } from "../../engines/failed-choices";
import { useEngineModels } from "../../engines/models/engine-models";
import { engineModelLabel } from "../../engines/models/label";
import { useI18n } from "../../i18n/use-i18n";
import { useRuntimeClient } from "../../stores/current-runtime";
import { MenuSeparator } from "../../ui/menu-items";
import { useReadOnly } from "../../ui/read-only";
import { useFirstDeliveryHandoff, useMovingTo } from "../delivery/continuation/under-way";
import { useOpenChat } from "../open/open-chat";
import { useModelChip, useModelFailureNotice } from "./model-chip";

/** Which AI app and model answer in the open chat. */
export function ChatEngineChipSlot() {
  const { source } = useOpenChat();
  return source.status && <ChatEngineChip status={source.status} />;
}

function ChatEngineChip({ status }: { readonly status: SessionStatus }) {
  const { text } = useI18n();
  const { chatId, source, engineMenu } = useOpenChat();
  const { harness } = status;
  const chip = useModelChip(chatId, status, source.agent);
  useModelFailureNotice(chip, status, source.agent);
  const { groups, loadFailed, warming, reloading, retryLoad } = useEngineEligibility(harness, true);
  const own = useEngineModels(harness, status.session_id);
  const hasNoModels = own.models === undefined;
  const handoff = useFirstDeliveryHandoff(chatId);
  const move = useMovingTo(chatId);
  const movingTo = handoff ?? move;
  const client = useRuntimeClient();
  const isReadOnly = useReadOnly();
  const canChoose = client !== null && !isReadOnly && handoff === null;

  const models = own.models?.models ?? [];
  const offered = groups.map((group) => (group.id === harness ? { ...group, models } : group));
  const label = engineModelLabel(aiAppName(harness), harness, chip.model, models, text);
  const busyText =
    chip.changing || movingTo === harness
      ? text("chat.engineChip.modelChanging")
      : movingTo && text("chat.engineChip.switching", { engine: aiAppName(movingTo) });
  return (
    <AdvancedEngineSettings
      engine={harness}
      model={chip.model}
      sessionId={status.session_id}
      automatic={false}
      value={status}
      onSave={chip.saveOptions}
    >
      {(advancedMenu) => (
        <EngineChip
          text={busyText || label}
          dialogLabel={text("chat.engineChip.dialog")}
          engine={harness}
          warning={hasNoModels && loadFailed}
          busy={chip.changing || movingTo !== null}
          openRequest={engineMenu.count}
        >
          {(close) => (
            <>
              {hasNoModels && loadFailed && (
                <FailedChoices agent={source.agent} busy={reloading} onRetry={retryLoad} />
              )}
              {own.gaveUp && harness === "antigravity" && <AntigravitySlowNote onRetry={own.retry} />}
              {hasNoModels && warming && <AntigravityStartingNote busy={reloading} onRetry={retryLoad} />}
              <EngineMenu
                engines={offered}
                sessionId={status.session_id}
                engine={harness}
                model={chip.model}
                // What the AI app would choose by itself is nothing that its session could change to.
                disabled={(engine, model) => engine === harness && model === ""}
                onChoose={canChoose ? chip.choose : undefined}
                onChosen={close}
              >
                {canChoose && advancedMenu && (
                  <>
                    <MenuSeparator />
                    {advancedMenu(close)}
                  </>
                )}
              </EngineMenu>
            </>
          )}
        </EngineChip>
      )}
    </AdvancedEngineSettings>
  );
}

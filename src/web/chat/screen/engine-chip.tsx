import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { aiAppName } from "../../engines/apps/names";
import { EngineChip } from "../../engines/chip";
import { EngineMenu } from "../../engines/engine-menu";
import { engineModelLabel } from "../../engines/models/label";
import { useI18n } from "../../i18n/use-i18n";
import { useHarnesses } from "../../stores/harnesses";
import { useDisabledModels, useModelCatalogues } from "../../stores/models";
import { useReadOnly } from "../../ui/read-only";
import { useOpenChat } from "../open/open-chat";
import { useModelChip, useModelFailureNotice } from "./model-chip";

/** Which AI app and model answer in the open chat. */
export function ChatEngineChip() {
  const { source } = useOpenChat();
  return source.status && <SessionEngineChip status={source.status} />;
}

function SessionEngineChip({ status }: { readonly status: SessionStatus }) {
  const { text } = useI18n();
  const { chatId, source } = useOpenChat();
  const isReadOnly = useReadOnly();
  const { harness } = status;
  const chip = useModelChip(chatId, status);
  useModelFailureNotice(chip, status, source.agent);
  const { byHarness, errors } = useModelCatalogues();
  const catalogue = byHarness.get(harness);
  const disabledModels = useDisabledModels().get(harness);
  const outOfQuota = useHarnesses().harnesses.some(
    ({ id, routing_reason }) => id === harness && routing_reason === "rate_limited",
  );
  const models = catalogue?.models ?? [];
  const group = {
    id: harness,
    outOfQuota,
    models,
    disabledModels,
    defaultModel: catalogue?.default_model ?? null,
  };
  const label = engineModelLabel(aiAppName(harness), harness, chip.model, models, text);
  return (
    <EngineChip
      text={chip.changing ? text("chat.engineChip.modelChanging") : label}
      dialogLabel={text("chat.engineChip.dialog")}
      engine={harness}
      warning={!catalogue && errors.has(harness)}
      busy={chip.changing}
    >
      {(close) => (
        <EngineMenu
          engines={[group]}
          engine={harness}
          model={chip.model}
          disabled={(_, model) => model === ""}
          onChoose={
            chip.canChoose && !isReadOnly
              ? (_, model) => model !== chip.model && chip.choose(model)
              : undefined
          }
          onChosen={close}
        />
      )}
    </EngineChip>
  );
}

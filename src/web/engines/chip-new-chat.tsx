import { useI18n } from "../i18n/use-i18n";
import { useModelCatalogues } from "../stores/models";
import { MenuItems, MenuSeparator } from "../ui/menu-items";
import { aiAppName } from "./apps/names";
import { EngineChip } from "./chip";
import { useChatEngineGroups } from "./eligibility";
import { type EngineChoice, EngineMenu } from "./engine-menu";
import { engineModelLabel } from "./models/label";

interface NewChatEngineChipProps extends EngineChoice {
  /** Names the menu. */
  readonly dialogLabel?: string;
  /** Stands in a form, with room below it. */
  readonly field?: boolean;
  readonly onChoose: (engine: string, model: string) => void;
}

/** Which AI app and model will do the work, for a person who has not begun it yet. */
export function NewChatEngineChip({ onChoose, dialogLabel, field, ...choice }: NewChatEngineChipProps) {
  const { text } = useI18n();
  const { engine, model, automaticModel = false } = choice;
  const groups = useChatEngineGroups(engine);
  const { byHarness, errors } = useModelCatalogues();
  const hasFailed = engine !== "" && !byHarness.has(engine) && errors.has(engine);
  const automatic = text("engines.field.automatic");
  const models = byHarness.get(engine)?.models ?? [];
  const label = automaticModel ? automatic : engineModelLabel(aiAppName(engine), engine, model, models, text);
  return (
    <EngineChip
      text={hasFailed ? text("newChat.engineChip.failed") : label}
      dialogLabel={dialogLabel ?? text("newChat.engineChip.dialog")}
      field={field}
      engine={engine}
      warning={hasFailed}
    >
      {(close) => (
        <>
          <MenuItems
            items={[
              {
                label: automatic,
                track: "newChat.engineChip.dialog",
                compact: true,
                checked: engine === "",
                onSelect: () => onChoose("", ""),
              },
            ]}
            onSelected={close}
          />
          {groups.length > 0 && <MenuSeparator />}
          <EngineMenu {...choice} engines={groups} onChoose={onChoose} onChosen={close} />
        </>
      )}
    </EngineChip>
  );
}

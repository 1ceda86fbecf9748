import type { ReactNode } from "react";
import { useI18n } from "../i18n/use-i18n";
import { useModelCatalogues } from "../stores/models";
import { MenuItems, MenuSeparator } from "../ui/menu-items";
import { AntigravityStartingNote } from "./antigravity-notes";
import { aiAppName } from "./apps/names";
import { EngineChip } from "./chip";
import type { EngineEligibility } from "./eligibility";
import { type EngineChoice, EngineMenu } from "./engine-menu";
import { FailedChoices } from "./failed-choices";
import { engineModelLabel } from "./models/label";

interface NewChatEngineChipProps extends EngineChoice {
  readonly engines: EngineEligibility;
  /** The coworker's name. */
  readonly agent: string;
  /** Names the menu. */
  readonly dialogLabel?: string;
  /** What the person can do though the choices did not load. */
  readonly failedBody?: string;
  /** Stands in a form, with room below it. */
  readonly field?: boolean;
  /** Each higher number opens the menu. */
  readonly openRequest?: number;
  readonly onChoose: (engine: string, model: string) => void;
  /** More rows at the end of the menu. */
  readonly children?: (close: () => void) => ReactNode;
}

/** Which AI app and model will do the work, for a person who has not begun it yet. */
export function NewChatEngineChip(props: NewChatEngineChipProps) {
  const { engines, agent, dialogLabel, failedBody, field, openRequest, onChoose, children, ...choice } =
    props;
  const { text } = useI18n();
  const { engine, model, automaticModel = false } = choice;
  const { byHarness } = useModelCatalogues();
  const { groups, loadFailed, reloading, retryLoad, warming } = engines;
  const automatic = text("engines.field.automatic");
  const models = byHarness.get(engine)?.models ?? [];
  const label = automaticModel ? automatic : engineModelLabel(aiAppName(engine), engine, model, models, text);
  return (
    <EngineChip
      text={loadFailed ? text("newChat.engineChip.failed") : label}
      dialogLabel={dialogLabel ?? text("newChat.engineChip.dialog")}
      field={field}
      engine={engine}
      warning={loadFailed}
      openRequest={openRequest}
    >
      {(close) => (
        <>
          {loadFailed && (
            <FailedChoices agent={agent} body={failedBody} busy={reloading} onRetry={retryLoad} />
          )}
          {warming && <AntigravityStartingNote busy={reloading} onRetry={retryLoad} />}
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
          <EngineMenu {...choice} engines={groups} onChoose={onChoose} onChosen={close}>
            {children?.(close)}
          </EngineMenu>
        </>
      )}
    </EngineChip>
  );
}

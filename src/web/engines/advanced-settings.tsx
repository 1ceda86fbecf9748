import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { ModelInfo } from "@mivo/shared/runtime/protocol/harness";
import type { ModelOptions } from "@mivo/shared/runtime/protocol/model-options";
import { type ReactNode, Suspense, useEffect, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { useSessionModels } from "../stores/models";
import { lazyComponent } from "../ui/lazy-component";
import { MenuItems } from "../ui/menu-items";
import type { SaveOptions } from "./advanced-dialog";
import { refusedOptions } from "./refused-options";

const AdvancedEngineDialog = lazyComponent(
  async () => (await import("./advanced-dialog")).AdvancedEngineDialog,
);

/** Whether there is more to set about the model than its name. */
const hasOptions = (model: ModelInfo | null): boolean =>
  Boolean(
    model?.supported_effort_levels?.length || model?.supported_context_sizes?.length || model?.supports_fast,
  );

interface AdvancedEngineSettingsProps {
  /** "" where Mivo chooses. */
  readonly engine: string;
  /** "" for the AI app's own choice. */
  readonly model: string;
  /** The session whose model it is, if it has begun. */
  readonly sessionId?: string;
  /** Mivo chooses the model. */
  readonly automatic: boolean;
  readonly value: ModelOptions;
  /** Why the chat did not start; the settings open where it was for one of them. */
  readonly failure?: RuntimeErrorData | null;
  readonly onSave: (changes: ModelOptions, model: string) => ReturnType<SaveOptions>;
  /** Draws the menu with the row that opens the settings; null where there is nothing to set. */
  readonly children: (menu: ((close: () => void) => ReactNode) | null) => ReactNode;
}

/** How hard the model thinks, how much it keeps in mind and how fast it answers. */
export function AdvancedEngineSettings(props: AdvancedEngineSettingsProps) {
  const { engine, model, sessionId = null, value, failure = null, onSave, children } = props;
  const { text } = useI18n();
  const catalogue = useSessionModels(engine, sessionId);
  const [isOpen, setIsOpen] = useState(false);
  const automatic = engine === "" || props.automatic;
  const id = model || catalogue?.default_model;
  const row = automatic ? null : (catalogue?.models.find((one) => one.id === id) ?? null);
  const refusal = row && refusedOptions(failure).length > 0 ? failure : null;
  useEffect(() => {
    if (refusal) setIsOpen(true);
  }, [refusal]);
  const menu = (close: () => void) => (
    <MenuItems
      items={[
        {
          label: text("chat.advanced.menu"),
          track: "chat.advanced.menu",
          icon: "rows",
          compact: true,
          onSelect: () => setIsOpen(true),
        },
      ]}
      onSelected={close}
    />
  );
  return (
    <>
      {children(automatic || hasOptions(row) ? menu : null)}
      {isOpen && (
        <Suspense>
          <AdvancedEngineDialog
            engine={engine}
            model={row}
            value={value}
            failure={refusal}
            onSave={(changes) => onSave(changes, row?.id ?? "")}
            onClose={() => setIsOpen(false)}
          />
        </Suspense>
      )}
    </>
  );
}

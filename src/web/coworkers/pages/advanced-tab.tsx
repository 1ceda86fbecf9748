/*
 * Shows the engine and model of a coworker and the scope of its connectors. A choice in the chip
 * goes through save, which writes the record and reports the result in a toast; the tab keeps no
 * copy of the choice and draws what the record says.
 */
import { ConnectorScopeSection } from "../../connectors/scope-section";
import { NewChatEngineChip } from "../../engines/chip-new-chat";
import { useEngineEligibility } from "../../engines/eligibility";
import { useI18n } from "../../i18n/use-i18n";
import { saveRecord } from "../../stores/record-write";
import { toggleErrorToast } from "../../ui/toasts";
import { EngineBox } from "./engine-box";
import type { ProfileProps } from "./profile";

/** With what the coworker works. */
export function AdvancedTab({ coworker: { id, value } }: ProfileProps) {
  const { text } = useI18n();
  const { engine, model, name } = value;
  const engines = useEngineEligibility(engine ?? "");
  async function save(next: Pick<typeof value, "engine" | "model">) {
    // The whole record is written with the two fields replaced, and the value it was based on goes
    // along as the last argument.
    const isSaved = await saveRecord("coworkers", id, { ...value, ...next }, value);
    toggleErrorToast(
      isSaved,
      { key: "coworkers.saveFailed.title" },
      {
        key: `save:${id}`,
        detail: { key: "coworkers.saveFailed.body" },
        // Tries the same choice again, not what the chip shows by then.
        retry: () => void save(next),
      },
    );
  }
  return (
    <>
      <EngineBox>
        <NewChatEngineChip
          field
          engines={engines}
          agent={name}
          engine={engine ?? ""}
          model={model ?? ""}
          failedBody={text("profile.advanced.engineFailed")}
          dialogLabel={text("profile.advanced.engineMenu", { agent: name })}
          onChoose={(nextEngine, nextModel) => {
            // The chip uses an empty string for no choice and the record uses null, so this has to
            // be converted before the comparison below. Choosing what is already set then saves
            // nothing.
            const next = { engine: nextEngine || null, model: nextModel || null };
            if (next.engine !== engine || next.model !== model) void save(next);
          }}
        />
      </EngineBox>
      <ConnectorScopeSection
        scope={{ kind: "coworker", id }}
        engine={engine}
        heading={text("connectors.title")}
        body={text("connectors.teammate.body", { teammate: name })}
      />
    </>
  );
}

import type { StartFailure } from "../coworkers/start-result";
import { AdvancedEngineSettings } from "../engines/advanced-settings";
import { NewChatEngineChip } from "../engines/chip-new-chat";
import { useI18n } from "../i18n/use-i18n";
import { MenuItems, MenuNote, MenuSeparator } from "../ui/menu-items";
import type { NewChatEngine } from "./engine-choice";
import { logInLabel, withEngineSetup } from "./not-ready";

interface NewChatEngineControlProps {
  readonly choice: NewChatEngine;
  /** The coworker's name. */
  readonly agent: string;
  /** For how long the choice holds. */
  readonly note: string;
  /** Each higher number opens the menu. */
  readonly openRequest: number;
  /** Why the chat did not start. */
  readonly failure: StartFailure | null;
  readonly onChosen: () => void;
}

/** Which AI app and model the new chat will work with, and all that the person can change about that. */
export function NewChatEngineControl(props: NewChatEngineControlProps) {
  const { choice, agent, note, openRequest, failure, onChosen } = props;
  const { text } = useI18n();
  const { engine, model, automaticModel, engines, options, chooseModel, setModelOptions } = choice;
  const logIn = withEngineSetup(engines.login);
  return (
    <AdvancedEngineSettings
      engine={engine}
      model={model}
      automatic={automaticModel}
      value={options}
      failure={failure?.kind === "runtime" ? failure.error : null}
      onSave={(changes) => {
        setModelOptions({ ...options, ...changes });
        onChosen();
        return null;
      }}
    >
      {(advancedMenu) => (
        <NewChatEngineChip
          engines={engines}
          agent={agent}
          engine={engine}
          model={model}
          automaticModel={automaticModel}
          openRequest={openRequest}
          failedBody={text("newChat.engineOptions.failed.body")}
          onChoose={(...next) => {
            chooseModel(...next);
            onChosen();
          }}
        >
          {(close) => (
            <>
              <MenuSeparator />
              {logIn && (
                <MenuItems
                  items={[
                    {
                      label: logInLabel(text, logIn),
                      track: "newChat.ineligible.logIn",
                      icon: "key",
                      compact: true,
                      disabled: logIn.busy,
                      onSelect: logIn.start,
                    },
                  ]}
                  onSelected={close}
                />
              )}
              <div className="max-w-aside">
                <MenuNote>{note}</MenuNote>
              </div>
              {advancedMenu?.(close)}
            </>
          )}
        </NewChatEngineChip>
      )}
    </AdvancedEngineSettings>
  );
}

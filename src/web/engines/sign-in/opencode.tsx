/*
 * Leads a person from OpenCode's list of providers to a working sign-in. The state of that list
 * picks the body of the dialog: a waiting line, a retry, the providers that have a key, or the
 * form for a new one. KeyForm gets the list from its caller and saves through that list's setKey,
 * so it can also stand outside the dialog. Going on with a key that is there, adding one and
 * skipping all end in the same onContinue.
 */
import type { OpenCodeProvider } from "@mivo/shared/runtime/protocol/tools/harness-accounts";
import { type FormEvent, type ReactNode, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useHarnesses } from "../../stores/harnesses";
import { Button } from "../../ui/button";
import { AlertLine, HeadedDialog } from "../../ui/dialog";
import { Field } from "../../ui/field";
import { Icon } from "../../ui/icon";
import { LoadingLine } from "../../ui/loading-line";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import type { OpenCodeKeyRequest } from "../actions/opencode-sign-in";
import { useEnginesNeedingLogin } from "../apps/missed-sign-ins";
import { AI_APP_CATALOG } from "../apps/names";
import { type OpenCodeProviders, useOpenCodeProviders } from "../settings/opencode-providers";

const { name: engine } = AI_APP_CATALOG.opencode;

/** Has the person give OpenCode the key of a provider, or go on with those that it has. */
export function OpenCodeSignIn({ onContinue, onClose }: OpenCodeKeyRequest) {
  const { text } = useI18n();
  const list = useOpenCodeProviders();
  // One provider with a key is enough to go on: with three listed and one set, the dialog shows
  // that one and no form.
  const connected = list.providers.filter(({ key_set }) => key_set);
  // It may need no key at all: it has a setup of its own, unless that has just failed a chat.
  const isRefused = useEnginesNeedingLogin().has("opencode");
  const { harnesses } = useHarnesses();
  // An unknown sign-in (logged_in is null) does not count here, although the status rows let
  // OpenCode pass with it. The form then offers no way past the key.
  const isReady = !isRefused && harnesses.some(({ id, logged_in }) => id === "opencode" && logged_in);
  // Waits for a loaded list, since one that is still loading or has failed can't tell that no key
  // is set. It decides both the text above and whether the form gets onSkip.
  const hasOwnSetup = isReady && list.state === "loaded" && connected.length === 0;
  return (
    <HeadedDialog title={text("engines.signIn.title", { engine })} width="lg" onClose={onClose}>
      <p className="text-pretty text-secondary">
        {text(hasOwnSetup ? "engines.providers.ownSetup" : "engines.providers.description")}
      </p>
      {list.state === "loading" && (
        <LoadingLine role="status">{text("engines.status.checking", { app: engine })}</LoadingLine>
      )}
      {list.state === "failed" && (
        <>
          <AlertLine>{text("engines.action.failed", { engine })}</AlertLine>
          <Actions onClose={onClose}>
            <Button variant="primary" track="common.tryAgain" onClick={list.reload}>
              {text("common.tryAgain")}
            </Button>
          </Actions>
        </>
      )}
      {list.state === "loaded" && connected.length > 0 && (
        <>
          <ConnectedProviders providers={connected} />
          <Actions onClose={onClose}>
            <Button variant="primary" track="common.continue" onClick={onContinue}>
              {text("common.continue")}
            </Button>
          </Actions>
        </>
      )}
      {list.state === "loaded" && connected.length === 0 && (
        <KeyForm
          list={list}
          onAdded={onContinue}
          onClose={onClose}
          onSkip={hasOwnSetup ? onContinue : undefined}
        />
      )}
    </HeadedDialog>
  );
}

interface ActionsProps {
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/**
 * Cancel comes first and the caller's own button after it, so the main action stands last in each
 * body that has buttons.
 */
function Actions({ onClose, children }: ActionsProps) {
  const { text } = useI18n();
  return (
    <div className="flex flex-wrap justify-end gap-space-8">
      <Button variant="secondary" track="common.cancel" onClick={onClose}>
        {text("common.cancel")}
      </Button>
      {children}
    </div>
  );
}

function ConnectedProviders({ providers }: { readonly providers: readonly OpenCodeProvider[] }) {
  const { text } = useI18n();
  return (
    <ul className={`${LIST_CARD_CLASSES} flex flex-col`}>
      {providers.map(({ id, name }) => (
        <li key={id} className="flex items-center justify-between gap-space-12 px-space-14 py-space-10">
          <span className="wrap-anywhere min-w-0 font-semibold">{name}</span>
          <span className="flex items-center gap-space-6 text-small text-success">
            <Icon name="check" size={14} />
            {text("engines.providers.added")}
          </span>
        </li>
      ))}
    </ul>
  );
}

interface KeyFormProps {
  readonly list: OpenCodeProviders;
  /**
   * Runs only after setKey has answered true. It has to take the form away, which otherwise stays
   * locked in "saving".
   */
  readonly onAdded: () => void;
  readonly onClose: () => void;
  /** Goes on without a key, where none is needed. */
  readonly onSkip?: (() => void) | undefined;
}

/** Takes the key of a provider that has none yet. */
export function KeyForm({ list: { providers, setKey }, onAdded, onClose, onSkip }: KeyFormProps) {
  const { text } = useI18n();
  // Holds the id and not the provider, so that each render looks the provider up in the current
  // list.
  const [chosen, setChosen] = useState("");
  // Kept as typed; spaces are cut off only for the checks and for sending.
  const [key, setKeyText] = useState("");
  // Goes from "ready" to "saving", and from there to "failed" or to onAdded. Choosing another
  // provider brings it back to "ready".
  const [state, setState] = useState<"ready" | "saving" | "failed">("ready");
  // Searches all providers, not just those offered below, so the choice survives when a reload
  // marks it as having a key.
  const provider = providers.find(({ id }) => id === chosen);
  const isSaving = state === "saving";

  async function add() {
    // The form's submit and the button's click both end here, so the checks can't rest on the
    // disabled button alone. A key of blanks only sends nothing.
    if (!provider || key.trim() === "" || isSaving) return;
    // Set before the wait, so that both fields are locked while the key is on its way.
    setState("saving");
    const isAdded = await setKey(provider.id, key.trim());
    // Clears the key whether or not it was taken. After a failure it has to be typed again, and
    // Add stays disabled until then.
    setKeyText("");
    if (isAdded) onAdded();
    else setState("failed");
  }
  const onSubmit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    void add();
  };
  // Continue replaces Add only while no provider is chosen. Choosing one brings Add back, even for
  // somebody who could skip.
  return (
    <form onSubmit={onSubmit} className="flex flex-col gap-space-16">
      <Field
        kind="select"
        label={text("engines.details.providerLabel")}
        track="engines.details.providerLabel"
        value={chosen}
        disabled={isSaving}
        options={[
          { value: "", label: text("engines.details.chooseProvider") },
          ...providers.filter(({ key_set }) => !key_set).map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={(id) => {
          setChosen(id);
          // A key typed for one provider must not be sent to the next one chosen.
          setKeyText("");
          // Takes away the error of the previous provider. Typing a key does not: the error stays
          // until the next attempt or choice.
          setState("ready");
        }}
      />
      {provider && (
        <Field
          kind="input"
          type="password"
          label={text("engines.providers.keyLabel", { provider: provider.name })}
          value={key}
          autoComplete="off"
          private
          disabled={isSaving}
          error={state === "failed" ? text("engines.action.failed", { engine }) : null}
          errorRole="alert"
          onChange={setKeyText}
        />
      )}
      <Actions onClose={onClose}>
        {onSkip && !provider ? (
          <Button variant="primary" track="common.continue" onClick={onSkip}>
            {text("common.continue")}
          </Button>
        ) : (
          <Button
            variant="primary"
            track="engines.providers.add"
            disabled={!provider || key.trim() === ""}
            busy={isSaving}
            onClick={() => void add()}
          >
            {text("engines.providers.add")}
          </Button>
        )}
      </Actions>
    </form>
  );
}

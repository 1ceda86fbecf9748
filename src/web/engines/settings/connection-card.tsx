/*
 * Draws the connection section of an app from its status row: who is signed in, the next thing to
 * do, the switch that selects the app and, for some apps, more settings. The action and the switch
 * are made as functions of a disabled flag, so that the account card can lock them while it
 * removes the app; without an account they are drawn directly and stay unlocked. A press on the
 * action button goes to runEngineAction, while the switch only calls back to the selection it was
 * given.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import { useState } from "react";
import { featureOff } from "../../device/bridge";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { useRuntimeClient } from "../../stores/current-runtime";
import { Button } from "../../ui/button";
import { Switch } from "../../ui/switch";
import { useEngineInstallMethods, useEngineNotices, useInstallsElsewhere } from "../actions/operations";
import { runEngineAction } from "../actions/run-action";
import { engineSetupOn } from "../apps/account";
import { BrowserExtensions, BrowsersSetting } from "../browsers";
import { type EngineAction, type EngineStatusRow, engineRowAction, isEngineReady } from "../status/rows";
import { SignInGuide } from "../status/sign-in-guide";
import {
  ENGINE_ACTION_KEYS,
  ENGINE_STATUS_KEYS,
  engineDetailStatus,
  engineInstallNote,
} from "../status/words";
import { EngineAccountCard } from "./account-card";
import type { EngineAccount } from "./engine-account";
import { OpenCodeProvidersPanel } from "./providers-panel";
import { SignInRow } from "./sign-in-row";

interface EngineConnectionCardProps {
  readonly row: EngineStatusRow;
  /** Null where apps don't belong to accounts. */
  readonly account: EngineAccount | null;
  readonly selection: EngineSelection;
  /** OpenCode has other providers now, and so other models. */
  readonly onProvidersChanged: () => void;
}

/**
 * The card receives the choice and does not keep it: toggle asks for a change, and saving shows
 * the switch as busy.
 */
export interface EngineSelection {
  readonly chosen: ReadonlySet<EngineId>;
  readonly saving: boolean;
  readonly toggle: (engine: EngineId, on: boolean) => void;
}

/** Whether Mivo can work with the app, and what there is to do about it. */
export function EngineConnectionCard(props: EngineConnectionCardProps) {
  const { row, account, selection, onProvidersChanged } = props;
  const { text } = useI18n();
  const client = useRuntimeClient();
  // Set by the providers panel and read by the account card, so that an app can't be removed while
  // its providers change.
  const [isProviderBusy, setIsProviderBusy] = useState(false);
  const { id, name, status } = row;
  const step = useEngineInstallMethods().get(id);
  const note = engineInstallNote(row, step, useEngineNotices().get(id));
  useInstallsElsewhere([row]);
  // The second argument is true only if there is a note and the step is "browser"; the step alone
  // is not enough.
  const action = engineRowAction(row, note !== null && step === "browser");
  const signedIn = isEngineReady(row);
  // These two states have a wording that needs no app name; the others take the detailed one.
  const statusText =
    status === "loggedOut" || status === "notInstalled"
      ? text(ENGINE_STATUS_KEYS[status])
      : text(engineDetailStatus(row), { engine: name });
  const hint = (
    <>
      {note && (
        <p role="status" className="text-pretty text-secondary text-small">
          {text(note, { engine: name })}
        </p>
      )}
      {status === "loggedOut" && !row.waiting && <SignInGuide row={row} />}
    </>
  );
  // Checking again stays possible where engine setup is off; any other action needs it on.
  const renderAction = (disabled: boolean) =>
    action && (action === "checkAgain" || engineSetupOn()) ? (
      <ActionButton row={row} action={action} disabled={disabled} />
    ) : null;
  const renderSelection = (disabled: boolean) =>
    featureOff("engineSettings") ? null : (
      <EngineSelectionSwitch engine={id} selection={selection} disabled={disabled} />
    );
  const providers = id === "opencode" && client && engineSetupOn() && (
    <>
      <hr className="border-subtle" />
      <OpenCodeProvidersPanel onChanged={onProvidersChanged} onBusy={setIsProviderBusy} />
    </>
  );
  // The scope as key gives another account a fresh card, so an open dialog or a running removal
  // does not carry over to it. Removal is blocked while providers change or the row is waiting.
  // Without an account the value is null while the status is loading, because there is nothing to
  // say yet; once signed in it is a plain text, as no identity is read.
  return (
    <section
      aria-label={text("engines.details.connection")}
      className="flex flex-col gap-space-16 rounded-lg border border-subtle bg-surface p-space-16"
    >
      <h2 className="font-strong text-subheading">{text("engines.details.connection")}</h2>
      {account ? (
        <EngineAccountCard
          key={account.scope}
          account={account}
          signedIn={signedIn}
          signedOutLabel={statusText}
          hint={hint}
          busy={isProviderBusy || row.waiting}
          renderAction={renderAction}
          renderSelection={renderSelection}
        >
          {providers}
        </EngineAccountCard>
      ) : (
        <>
          <SignInRow
            app={name}
            value={signedIn ? text("engines.card.signedIn") : status === "loading" ? null : statusText}
          >
            {hint}
          </SignInRow>
          {renderAction(false)}
          {renderSelection(false)}
          {providers}
        </>
      )}
      {id === "claude" && (
        <>
          <hr className="border-subtle" />
          <BrowserExtensions />
          <SharedBrowserAccess />
        </>
      )}
    </section>
  );
}

function SharedBrowserAccess() {
  const { text } = useI18n();
  return (
    <section aria-label={text("engines.details.sharedBrowserAccess")} className="flex flex-col gap-space-8">
      <h3 className="font-semibold">{text("engines.details.sharedBrowserAccess")}</h3>
      <BrowsersSetting />
    </section>
  );
}

interface ActionButtonProps {
  readonly row: EngineStatusRow;
  readonly action: EngineAction;
  readonly disabled: boolean;
}

/**
 * The order decides: logIn keeps its label even for an unconnected app, and "connect" wins over
 * the action's own key. For vibe, checkAgain while logged out becomes checkLogin; in the same
 * state another app gets the usual label of checkAgain.
 */
function labelOf({ id, status }: EngineStatusRow, action: EngineAction): MessageKey {
  if (action === "logIn") return "engines.details.profileSignIn";
  if (status === "unconnected") return "engines.action.connect";
  const isLoginCheck = action === "checkAgain" && id === "vibe" && status === "loggedOut";
  return isLoginCheck ? "engines.action.checkLogin" : ENGINE_ACTION_KEYS[action];
}

function ActionButton({ row, action, disabled }: ActionButtonProps) {
  const { text } = useI18n();
  const [isBusy, setIsBusy] = useState(false);
  const label = labelOf(row, action);
  async function run() {
    setIsBusy(true);
    await runEngineAction(row.id, action);
    setIsBusy(false);
  }
  return (
    <Button
      variant={action === "checkAgain" ? "secondary" : "primary"}
      track={label}
      disabled={disabled}
      // While a sign-in waits for the person, the button opens its page once more.
      busy={isBusy && action !== "openBrowser"}
      onClick={() => void run()}
    >
      {text(label)}
    </Button>
  );
}

interface EngineSelectionSwitchProps {
  readonly engine: EngineId;
  readonly selection: EngineSelection;
  readonly disabled: boolean;
}

function EngineSelectionSwitch({ engine, selection, disabled }: EngineSelectionSwitchProps) {
  const { text } = useI18n();
  const label = text("engines.details.selection");
  // The visible text is hidden from screen readers, since the switch carries the same label itself
  // and it would be read twice.
  return (
    <div className="flex items-center justify-between gap-space-16">
      <span aria-hidden="true">{label}</span>
      <Switch
        inline
        label={label}
        track="engines.details.selection"
        checked={selection.chosen.has(engine)}
        disabled={disabled}
        busy={selection.saving}
        onChange={(on) => selection.toggle(engine, on)}
      />
    </div>
  );
}

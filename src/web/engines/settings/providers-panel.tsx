/*
 * Shows the OpenCode providers that have a key in a section that folds open, and lets the person
 * add or remove keys. The hook's list feeds the rows and the key form. Both write through the
 * panel's own setKey, which counts the writes under way, and both are given changed, which reads
 * the list anew and tells the parent. Loading and writing together make up the busy state that the
 * parent hears about.
 */
import type { OpenCodeProvider } from "@mivo/shared/runtime/protocol/tools/harness-accounts";
import { useEffect, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { BaseButton, Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { Icon } from "../../ui/icon";
import { useListFocus } from "../../ui/list-focus";
import { LoadingLine } from "../../ui/loading-line";
import { useOpenCodeKeyRequest } from "../actions/opencode-sign-in";
import { AI_APP_CATALOG } from "../apps/names";
import { KeyForm } from "../sign-in/opencode";
import { useOpenCodeProviders } from "./opencode-providers";

const { name: engine } = AI_APP_CATALOG.opencode;

interface OpenCodeProvidersPanelProps {
  readonly onChanged: () => void;
  /** Hears whether the providers are being read or changed. */
  readonly onBusy: (busy: boolean) => void;
}

/** The providers whose models OpenCode can use, with the person's keys. */
export function OpenCodeProvidersPanel({ onChanged, onBusy }: OpenCodeProvidersPanelProps) {
  const { text, formatNumber } = useI18n();
  const list = useOpenCodeProviders();
  const { providers, state, reload } = list;
  const [isExpanded, setIsExpanded] = useState(false);
  const [isAdding, setIsAdding] = useState(false);
  // A count and not a flag, since several rows can be removing at once: with two writes under way,
  // the first to end leaves 1, and the panel stays busy.
  const [writes, setWrites] = useState(0);
  const isBusy = state === "loading" || writes > 0;
  const rows = useListFocus();
  useEffect(() => {
    onBusy(isBusy);
    // Runs before the next report and on unmount, so a panel that goes away in the middle of a
    // read doesn't leave its parent busy.
    return () => onBusy(false);
  }, [isBusy, onBusy]);
  // The dialog for signing in may have added a key.
  const isSigningIn = useOpenCodeKeyRequest() !== null;
  // Here reload is the effect's cleanup, so it runs when the request turns null again and not when
  // it appears. Unmounting during a sign-in runs it too.
  useEffect(() => (isSigningIn ? reload : undefined), [isSigningIn, reload]);

  // Providers without a key get no row and count only towards the total: with keys for 2 of 40
  // providers, the line under the heading gets a count of 2 and a total of 40.
  const connected = providers.filter(({ key_set }) => key_set);
  const changed = () => {
    setIsAdding(false);
    reload();
    onChanged();
  };
  // Wraps the hook's setKey to keep count; a null key removes the one that is set. The count is
  // changed by a function because writes can overlap, and each would otherwise start from the
  // number its own render saw.
  async function setKey(provider: string, key: string | null) {
    setWrites((count) => count + 1);
    const isSet = await list.setKey(provider, key);
    setWrites((count) => count - 1);
    return isSet;
  }
  // One element for two places: under the heading while the section is folded, above the rows
  // while it is open.
  const loading = <LoadingLine role="status">{text("engines.status.checking", { app: engine })}</LoadingLine>;
  return (
    <section aria-label={text("engines.providers.title")} className="flex flex-col gap-space-12">
      <div className="flex flex-col gap-space-2">
        <h3>
          <BaseButton
            track="engines.providers.title"
            expanded={isExpanded}
            availableReadOnly
            onClick={() => setIsExpanded(!isExpanded)}
            className="mivo-touch flex w-full items-center justify-between gap-space-8 rounded-sm text-left font-semibold"
          >
            {text("engines.providers.title")}
            <Icon name={isExpanded ? "chevron-down" : "chevron-right"} className="text-secondary" />
          </BaseButton>
        </h3>
        {state === "loaded" && (
          <p className="text-secondary text-small">
            {text("engines.providers.connected", {
              count: connected.length,
              total: formatNumber(providers.length),
            })}
          </p>
        )}
        {state === "loading" && !isExpanded && loading}
      </div>
      {isExpanded && (
        <>
          <p className="text-pretty text-secondary text-small">{text("engines.providers.description")}</p>
          {state === "loading" && loading}
          <ul ref={rows} className="flex flex-col gap-space-8 empty:hidden">
            {connected.map((provider) => (
              <OpenCodeProviderRow
                key={provider.id}
                provider={provider}
                onRemove={() => setKey(provider.id, null)}
                onRemoved={changed}
              />
            ))}
          </ul>
          {state === "failed" && (
            <Button variant="secondary" size="sm" track="common.tryAgain" onClick={reload}>
              {text("common.tryAgain")}
            </Button>
          )}
          {isAdding ? (
            <KeyForm list={{ ...list, setKey }} onAdded={changed} onClose={() => setIsAdding(false)} />
          ) : (
            <Button
              variant="secondary"
              size="sm"
              track="engines.details.addProvider"
              className="self-start"
              disabled={state !== "loaded"}
              onClick={() => setIsAdding(true)}
            >
              {text("engines.details.addProvider")}
            </Button>
          )}
        </>
      )}
    </section>
  );
}

interface ProviderRowProps {
  readonly provider: OpenCodeProvider;
  /** False where that failed. */
  readonly onRemove: () => Promise<boolean>;
  /**
   * Called only after onRemove has given true. The row can't take itself off the list; that is
   * left to the reload.
   */
  readonly onRemoved: () => void;
}

/**
 * Each row keeps its own removal state, so a failure shows under the provider it belongs to and
 * the other rows stay usable.
 */
function OpenCodeProviderRow({ provider: { name }, onRemove, onRemoved }: ProviderRowProps) {
  const { text } = useI18n();
  const [state, setState] = useState<"ready" | "removing" | "failed">("ready");
  async function remove() {
    setState("removing");
    const isRemoved = await onRemove();
    // The row is still on screen at this point, and stays there until the reload brings a list in
    // which its provider has no key.
    setState(isRemoved ? "ready" : "failed");
    if (isRemoved) onRemoved();
  }
  return (
    <li className="flex flex-col gap-space-4">
      <span className="flex items-center justify-between gap-space-8">
        <span className="flex min-w-0 flex-col">
          <span className="wrap-anywhere font-semibold">{name}</span>
          <span className="text-small text-success">{text("engines.providers.added")}</span>
        </span>
        <Button
          variant="ghost"
          size="sm"
          track="engines.providers.remove"
          busy={state === "removing"}
          onClick={() => void remove()}
        >
          {text("engines.providers.remove")}
        </Button>
      </span>
      {state === "failed" && <AlertLine>{text("engines.action.failed", { engine })}</AlertLine>}
    </li>
  );
}

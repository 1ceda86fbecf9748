/*
 * Shows one line in place of an app's models, chosen from the entry's error: a loading line, a
 * quiet notice of delay or an alert. Antigravity takes a path of its own while it starts, with a
 * wait that offers another try once it becomes slow. A press on the retry button ends in the
 * caller's onRetry; nothing is loaded here.
 */
import { isCatalogWarming, isDiscoveryDelayed } from "@mivo/shared/runtime/protocol/errors";
import { useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useDiscoveryDelayed } from "../../stores/harnesses";
import { Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { LoadingLine } from "../../ui/loading-line";
import { antigravityStartingText, START_WAIT_LIMIT_MS, useStartingStage } from "../../ui/waits";
import type { ModelEntry } from "./entries";

interface ModelCatalogueStatusProps {
  readonly entry: ModelEntry;
  readonly onRetry: () => void;
}

/** Why an app's models are not there, or not the latest. */
export function ModelCatalogueStatus({ entry, onRetry }: ModelCatalogueStatusProps) {
  const { id, name: app, error } = entry;
  const { text } = useI18n();
  // Both have to hold: the delay known to the store and an error of that kind on this entry. With
  // another error the alert is shown even during a delay.
  const isDelayed = useDiscoveryDelayed() && error !== undefined && isDiscoveryDelayed(error);
  // Stands before the plain loading line, since a missing error would end there too. An error
  // other than warming falls through to the branches below.
  if (id === "antigravity" && (!error || isCatalogWarming(error)))
    return <AntigravityCatalogueWait onRetry={onRetry} />;
  if (!error) return <LoadingLine role="status">{`${app} · ${text("engines.status.loading")}`}</LoadingLine>;
  return (
    <div className="flex flex-wrap items-center gap-space-12">
      {isDelayed ? (
        <p role="status" className="text-secondary text-small">
          {text("engines.discovery.memoryDelay")}
        </p>
      ) : (
        <AlertLine>{text("engines.models.appLoadFailed", { app })}</AlertLine>
      )}
      <Retry onClick={onRetry} />
    </div>
  );
}

/** Gemini knows its models only once it has started. */
function AntigravityCatalogueWait({ onRetry }: Pick<ModelCatalogueStatusProps, "onRetry">) {
  const { text } = useI18n();
  // Never shown itself: each press hands useStartingStage a new value, while the limit stays the
  // same.
  const [tries, setTries] = useState(0);
  const { stage, elapsedMs } = useStartingStage(START_WAIT_LIMIT_MS, true, tries);
  return (
    <div className="flex flex-wrap items-center gap-space-12">
      <LoadingLine role="status">{antigravityStartingText(text, stage, elapsedMs)}</LoadingLine>
      {stage === "slow" && (
        <Retry
          onClick={() => {
            setTries(tries + 1);
            onRetry();
          }}
        />
      )}
    </div>
  );
}

function Retry({ onClick }: { readonly onClick: () => void }) {
  const { text } = useI18n();
  return (
    <Button variant="secondary" size="sm" track="common.tryAgain" onClick={onClick}>
      {text("common.tryAgain")}
    </Button>
  );
}

/*
 * Builds the page of one app out of its status row: usage and models in one part, the connection
 * card in the other. The route component finds the row, and leaves for the settings when the app
 * is no longer added to the account. With a row at hand, the page component reads the harness, the
 * models and the usage. Where models can't be shown, a short reason takes their place. A change of
 * providers in the card comes back as a reload of the models.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import { useEffect, useMemo } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { SETTINGS_HASH } from "../../router/hashes";
import { continueAt } from "../../router/router";
import { useCurrentAppApi } from "../../stores/connection";
import { useRuntimeClient } from "../../stores/current-runtime";
import { useHarnesses } from "../../stores/harnesses";
import { useOwnerKey } from "../../stores/owner-key";
import { LoadingLine } from "../../ui/loading-line";
import { Breadcrumbs, useCompactHeader } from "../../ui/page-chrome";
import { BelowTitleBar } from "../../window/chrome";
import { useEngineSettings } from "../actions/choice";
import { useEngineRemoval } from "../apps/removals";
import { useEngineLooks } from "../apps/watch";
import { EngineIconTile } from "../list/icon";
import { ModelCatalogue } from "../models/catalogue";
import { useModelEntries } from "../models/entries";
import { type EngineStatus, type EngineStatusRow, isEngineReady } from "../status/rows";
import { UsagePanel } from "../usage/panel";
import { createUsageReader } from "../usage/reading";
import { type UsageReadiness, useUsageReading } from "../usage/use-reading";
import { EngineConnectionCard, type EngineSelection } from "./connection-card";
import { type EngineAccount, useEngineAccount } from "./engine-account";

interface EngineDetailScreenProps {
  readonly route: { readonly app?: EngineId };
  readonly narrow: boolean;
}

/** The page of one AI app. */
export function EngineDetailScreen({ route: { app }, narrow }: EngineDetailScreenProps) {
  // The key starts the page afresh for another app, so no state of the former one stays. Without
  // an app in the route nothing is drawn.
  return app && <EngineDetailRoute key={app} engine={app} narrow={narrow} />;
}

interface EngineDetailRouteProps {
  readonly engine: EngineId;
  readonly narrow: boolean;
}

/** An app that does not belong to the person's account has no page. */
function EngineDetailRoute({ engine, narrow }: EngineDetailRouteProps) {
  const account = useEngineAccount(engine);
  const isBeingRemoved = useEngineRemoval(account?.scope ?? null, engine);
  // What is left besides the rows is the selection that the connection card needs.
  const { rows, ...selection } = useEngineSettings();
  useEngineLooks(engine);
  const row = rows.find(({ id }) => id === engine);
  // An app counts as gone only on an explicit false: a missing row does not send the person away.
  // During a removal the page stays, because taking the account card off the screen would abort
  // it.
  const isGone = account !== null && row?.added === false && !isBeingRemoved;
  // Moving to another page is a side effect, so it can't happen while rendering; isCurrent keeps
  // the page of a former account from moving the person.
  useEffect(() => {
    if (isGone && account.isCurrent()) continueAt(SETTINGS_HASH);
  }, [isGone, account]);
  if (!row || isGone) return null;
  return <EngineDetailPage row={row} account={account} selection={selection} narrow={narrow} />;
}

/**
 * States without an entry here count as unavailable when usage is read.
 */
const READINESS: Readonly<Partial<Record<EngineStatus, UsageReadiness>>> = {
  loading: "checking",
  ready: "ready",
  inUse: "ready",
  loggedOut: "signedOut",
};

interface EngineDetailPageProps {
  readonly row: EngineStatusRow;
  readonly account: EngineAccount | null;
  readonly selection: EngineSelection;
  readonly narrow: boolean;
}

export function EngineDetailPage({ row, account, selection, narrow }: EngineDetailPageProps) {
  const { text } = useI18n();
  const { id, name, status } = row;
  const harness = useHarnesses().harnesses.find((each) => each.id === id);
  const adapter = harness?.adapter ?? id;
  // A harness that is not known yet blocks nothing: undefined is neither "unsupported" nor false,
  // so a ready row is enough.
  const hasModels = isEngineReady(row) && harness?.health !== "unsupported" && harness?.enabled !== false;
  const version = harness?.version ?? null;
  // A hook has to run on every render, so an app without models is passed as an empty list instead
  // of being skipped.
  const models = useModelEntries(hasModels ? [{ id, name, adapter, version }] : []);
  const owner = useOwnerKey();
  const hasUsage = useCurrentAppApi();
  // Kept between renders, and made anew only when the owner, the app or the access to the API
  // changes.
  const reader = useMemo(
    () => (owner.client && hasUsage ? createUsageReader(owner.client, id) : null),
    [owner, hasUsage, id],
  );
  // If so, the heading is hidden from sight alone and screen readers still find it.
  const isNamedInBar = useCompactHeader();
  const usage = useUsageReading(READINESS[status] ?? "unavailable", reader);
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-dialog-wide flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <Breadcrumbs
          ancestors={[
            { href: SETTINGS_HASH, track: "settings.title", label: text("settings.title") },
            { href: "#/settings/engines", track: "engines.title", label: text("engines.title") },
          ]}
          current={name}
        />
        <div className={isNamedInBar ? "sr-only" : "flex items-center gap-space-12"}>
          <EngineIconTile engine={id} />
          <h1 className="font-strong text-title">{name}</h1>
        </div>
        <div className={`flex gap-space-28 ${narrow ? "flex-col" : "items-start"}`}>
          <div className="flex min-w-0 flex-1 flex-col gap-space-28">
            <UsagePanel app={name} reading={usage} hasPlan={adapter === "claude" || adapter === "codex"} />
            <hr className="border-subtle" />
            {hasModels && owner.client ? <ModelCatalogue {...models} /> : <NoModels row={row} />}
          </div>
          <aside className={narrow ? "" : "w-aside shrink-0"}>
            <EngineConnectionCard
              row={row}
              account={account}
              selection={selection}
              onProvidersChanged={models.reload}
            />
          </aside>
        </div>
      </div>
    </BelowTitleBar>
  );
}

/** Stands in the place of an app's models, and says why there are none. */
function NoModels({ row }: { readonly row: EngineStatusRow }) {
  const { text } = useI18n();
  const client = useRuntimeClient();
  const isReady = isEngineReady(row);
  // A ready app without a client is still waiting for the Runtime, which is not told as a failure.
  const isPending = row.status === "loading" || (isReady && !client);
  const reason = (): string => {
    if (row.status === "loggedOut") return text("engines.details.signInForModels");
    // Ready and yet without models, or not checked, counts as a failed load; what remains, such as
    // an app that is not installed, gets the text for an empty list.
    const hasFailed = isReady || row.status === "unchecked";
    return hasFailed ? text("engines.models.appLoadFailed", { app: row.name }) : text("engines.models.empty");
  };
  return (
    <section aria-label={text("engines.details.modelsHeading")} className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("engines.details.modelsHeading")}</h2>
      {isPending ? (
        <LoadingLine role="status">{text("engines.details.modelsSearchPending")}</LoadingLine>
      ) : (
        <p className="text-secondary text-small">{reason()}</p>
      )}
    </section>
  );
}

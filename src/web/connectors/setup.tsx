/*
 * Shows how far a connector's package setup has come, in two forms: a large banner with three
 * steps, and a small badge link for a catalog card. Status flows one way. useConnectorSetup has
 * the client watch an id and reads that id's entry from the client's store; the badge link calls
 * it itself, while the banner gets the status from its caller and hands a retry back through a
 * callback. Failures go through three tables keyed by the same kinds, since the catalog, the chat
 * and the banner have room for texts of different length.
 */
import type { RegistryPackageSelection } from "@mivo/shared/connectors/registry";
import { isSetupBusy, type RegistrySetupStatus, type SetupFailureCause } from "@mivo/shared/connectors/setup";
import type { ConnectorEntry } from "@mivo/shared/connectors/store";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect } from "react";
import { featureOff } from "../device/bridge";
import { useStoreSelector } from "../hooks/use-store";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { connectorSettingsRoute } from "../router/hashes";
import { StatusBadge } from "../ui/badge";
import { Banner } from "../ui/banner";
import { Disclosure, RawText } from "../ui/disclosure";
import { DownloadProgress, type DownloadStatus } from "../ui/download-progress";
import { Icon } from "../ui/icon";
import { NavLink } from "../ui/nav-link";
import type { ConnectorClient } from "./client";

// A connector that is a local package has to be downloaded and installed before a chat can use it.

const NO_SETUPS = createExternalStore<ReadonlyMap<string, RegistrySetupStatus>>(new Map());

/** How far the setup of a connector is, followed for as long as a view shows it. Without an id nothing is. */
export function useConnectorSetup(
  client: ConnectorClient | null | undefined,
  id: string | undefined,
): RegistrySetupStatus | undefined {
  // What watchSetup returns becomes the effect's cleanup, so a watch ends on unmount and before
  // another client or id is watched. Without a client or an id the effect has nothing to clean up.
  useEffect(() => (client && id !== undefined ? client.watchSetup(id) : undefined), [client, id]);
  // The hook has to run on each render, so a missing client falls back to one shared empty store
  // instead of skipping the call. The result stays undefined until the store holds a status for
  // this id.
  return useStoreSelector(client?.setups ?? NO_SETUPS, (setups) =>
    id === undefined ? undefined : setups.get(id),
  );
}

/** How much of the download is here; null unless it runs and its size is known. */
export function setupDownloadProgress(setup: RegistrySetupStatus): DownloadStatus | null {
  // An unknown size gives null rather than a guess, and callers then leave out the percentage and
  // the bar.
  if (setup.state !== "downloading" || setup.total_bytes === undefined) return null;
  const { total_bytes: size, downloaded_bytes = 0 } = setup;
  // The count is capped at the size: 250 bytes received of a stated 200 are given as 200, so the
  // share shown cannot pass 100 percent. A missing count starts at 0.
  return { size, downloaded: Math.min(downloaded_bytes, size) };
}

export function connectorPackageLabel(
  { registry, package: name, version }: RegistryPackageSelection,
  text: I18n["text"],
): string {
  // Whatever registry is not npm is labelled PyPI, so a third registry would need its own case
  // here.
  const source = { package: name, registry: registry === "npm" ? "npm" : "PyPI" };
  return version === undefined
    ? text("connectors.setup.packageUnpinned", source)
    : text("connectors.setup.package", { ...source, version });
}

/**
 * Taken from the shared cause type, so a kind added there stops the three tables below from
 * compiling until each has a text for it.
 */
type FailureKind = SetupFailureCause["kind"];

/**
 * The text for "blocked" is filled with the host names by chatSetupFailureText; the other kinds
 * are given no values.
 */
const CHAT_FAILURES = {
  blocked: "connectors.setup.chatBlocked",
  proxy_auth: "connectors.setup.chatProxy",
  certificate: "connectors.setup.chatCertificate",
  offline: "connectors.setup.chatOffline",
  other: "connectors.setup.other",
} as const satisfies Record<FailureKind, MessageKey>;

/**
 * "offline" and "other" share one general text here, which is why failureTitle looks elsewhere for
 * these two.
 */
const ROW_FAILURES = {
  blocked: "connectors.setup.rowBlocked",
  proxy_auth: "connectors.setup.rowProxy",
  certificate: "connectors.setup.rowCertificate",
  offline: "connectors.setup.failed",
  other: "connectors.setup.failed",
} as const satisfies Record<FailureKind, MessageKey>;

/**
 * Read through bannerFailureKey, which replaces the certificate text in one case. failureTitle
 * reads it directly, but just for the two kinds that replacement does not touch.
 */
const BANNER_FAILURES = {
  blocked: "connectors.setup.blocked",
  proxy_auth: "connectors.setup.proxy",
  certificate: "connectors.setup.certificate",
  offline: "connectors.setup.offline",
  other: "connectors.setup.other",
} as const satisfies Record<FailureKind, MessageKey>;

/** Why a connector could not be set up, in the few words of a list. */
export const connectorSetupFailureKey = (cause?: SetupFailureCause) => ROW_FAILURES[cause?.kind ?? "other"];

/** The same for the chat that had to go without the connector. */
export const chatSetupFailureText = (
  cause: SetupFailureCause | undefined,
  { text, formatList }: Pick<I18n, "text" | "formatList">,
): string =>
  text(
    CHAT_FAILURES[cause?.kind ?? "other"],
    cause?.kind === "blocked" ? { hosts: formatList(cause.hosts) } : {},
  );

/**
 * With "localHost" off, a certificate failure gets the web wording; a "blocked" one keeps its
 * table entry either way.
 */
function bannerFailureKey({ kind }: SetupFailureCause): MessageKey {
  return kind === "certificate" && featureOff("localHost")
    ? "connectors.setup.certificateWeb"
    : BANNER_FAILURES[kind];
}

/** A long text that only who looks for it needs. */
export function ValueDetails({ value }: { readonly value: string }) {
  const { text } = useI18n();
  return (
    <Disclosure label={(expanded) => text(expanded ? "chat.ask.hideDetails" : "chat.ask.showDetails")}>
      <RawText text={value} scrolls />
    </Disclosure>
  );
}

interface ConnectorSetupStatusProps {
  readonly setup: RegistrySetupStatus;
  readonly name: string;
  /** What runs the package: Node.js or Python. */
  readonly runtime: string;
  /**
   * Called from the failure banner's button. The component keeps no state of its own, so the
   * failure stays on screen until the caller passes in another setup.
   */
  readonly retry: () => void;
}

export function ConnectorSetupStatus({ setup, name, runtime, retry }: ConnectorSetupStatusProps) {
  const { text } = useI18n();
  // Failure has to be handled before the steps are drawn. SetupSteps has no failed look: given
  // "setup_failed" it would tick both the download and the install as done.
  if (setup.state === "setup_failed") {
    const { cause, diagnostic } = setup.failure;
    return (
      <Banner
        tone="error"
        icon="circle-alert"
        title={text("connectors.setup.failedTitle", { name })}
        detail={
          <div className="flex flex-col gap-space-8">
            <p>{text(bannerFailureKey(cause))}</p>
            {cause.kind === "blocked" && (
              <ul className="list-disc pl-space-20">
                {cause.hosts.map((host) => (
                  <li key={host}>{host}</li>
                ))}
              </ul>
            )}
            {diagnostic && <ValueDetails value={diagnostic} />}
          </div>
        }
        action={{
          label: text("common.tryAgain"),
          track: "common.tryAgain",
          variant: "primary",
          onClick: retry,
        }}
      />
    );
  }
  const isReady = setup.state === "ready";
  // Used until the setup is ready; after that readyBody takes its place, while the steps stay
  // visible with their ticks.
  const body = featureOff("localHost") ? "connectors.setup.bodyWeb" : "connectors.setup.body";
  return (
    <Banner
      tone="neutral"
      icon={isReady ? "check" : "monitor"}
      title={text(isReady ? "connectors.setup.readyTitle" : "connectors.setup.title", { name })}
      detail={
        <div className="flex flex-col gap-space-12">
          <p>{text(isReady ? "connectors.setup.readyBody" : body)}</p>
          <SetupSteps setup={setup} name={name} runtime={runtime} />
        </div>
      }
    />
  );
}

type StepState = "waiting" | "working" | "done";

/**
 * Derives all three steps from the one state. "downloading" gives working, waiting, waiting;
 * "installing" gives done, working, waiting; "ready" gives done three times. The download step
 * counts as done as soon as the state is something other than "downloading".
 */
function SetupSteps({ setup, name, runtime }: Omit<ConnectorSetupStatusProps, "retry">) {
  const { text, formatNumber } = useI18n();
  const { state } = setup;
  const isDownloading = state === "downloading";
  // Null while the size is unknown, which leaves the step with its text alone. The percentage
  // below is rounded down, so 999 of 1000 bytes read as 99 and 100 appears only once all bytes are
  // here.
  const progress = setupDownloadProgress(setup);
  // This text also labels the progress bar, so the two cannot differ.
  const download = text(isDownloading ? "connectors.setup.downloading" : "connectors.setup.download", {
    runtime,
  });
  const install = text(state === "installing" ? "connectors.setup.installing" : "connectors.setup.install", {
    name,
  });
  return (
    <ol className="flex flex-col gap-space-6">
      <SetupStep state={isDownloading ? "working" : "done"}>
        {download}
        {progress && (
          <>
            <span className="tabular-nums">
              {` ${text("connectors.setup.percent", {
                percent: formatNumber(Math.floor((100 * progress.downloaded) / progress.size)),
              })}`}
            </span>
            <span className="block pt-space-4">
              <DownloadProgress label={download} status={progress} />
            </span>
          </>
        )}
      </SetupStep>
      <SetupStep state={isDownloading ? "waiting" : state === "installing" ? "working" : "done"}>
        {install}
      </SetupStep>
      <SetupStep state={state === "ready" ? "done" : "waiting"}>{text("connectors.setup.ready")}</SetupStep>
    </ol>
  );
}

interface SetupStepProps {
  readonly state: StepState;
  readonly children: React.ReactNode;
}

/**
 * The working step is marked with aria-current as well as by colour and spinner, so that it can be
 * told without seeing them. The icon column has a fixed width, which keeps the texts aligned when
 * the icon changes.
 */
function SetupStep({ state, children }: SetupStepProps) {
  return (
    <li
      aria-current={state === "working" ? "step" : undefined}
      className={`flex gap-space-8 ${state === "working" ? "text-primary" : ""}`}
    >
      <span className="flex h-lh w-space-16 shrink-0 items-center justify-center">
        {state === "waiting" && <span className="size-dot rounded-full bg-strong" />}
        {state === "working" && <Icon name="loader" size={14} className="animate-spin" />}
        {state === "done" && <Icon name="check" size={14} className="text-success" />}
      </span>
      <span className="min-w-0 flex-1">{children}</span>
    </li>
  );
}

interface ConnectorSetupLineProps {
  readonly entry: ConnectorEntry;
  readonly client: ConnectorClient;
  /** It runs on this computer. */
  readonly local: boolean;
  /**
   * Read out by screen readers but not drawn, because the badge alone does not say which connector
   * the link leads to.
   */
  readonly name: string;
}

/** On a card of the catalog: that its connector was added, and how far it is. */
export function ConnectorSetupLine({ entry, client, local, name }: ConnectorSetupLineProps) {
  const { text } = useI18n();
  // A connector that does not run here passes no id, so no watch is started for it.
  const setup = useConnectorSetup(client, local ? entry.id : undefined);
  const failure = setup?.state === "setup_failed" ? setup.failure.cause : null;
  // Before the first status arrives, a local connector with a registry package already counts as
  // working; otherwise its badge would say "added" first and then jump back. Once there is a
  // status, that alone decides.
  const isWorking = setup ? isSetupBusy(setup) : local && entry.definition.registry_package !== undefined;
  const title = failure ? failureTitle(failure) : "connectors.leftOut.viewConnector";
  return (
    <NavLink
      href={connectorSettingsRoute(entry.id)}
      track="connectors.leftOut.viewConnector"
      title={text(title)}
      className="inline-flex rounded-full"
    >
      {failure ? (
        <StatusBadge label={text("connectors.setup.failed")} tone="stopped" />
      ) : isWorking ? (
        <StatusBadge label={text("connectors.setup.working")} tone="working" />
      ) : (
        <StatusBadge label={text("connectors.browse.added")} tone="neutral" dot={false} />
      )}
      <span className="sr-only">{name}</span>
    </NavLink>
  );
}

/**
 * The badge already shows the general failure text, and the row table would repeat it for
 * "offline" and "other". Those two take the banner's text instead, so the title tells more than
 * the badge. The remaining kinds have a row text of their own.
 */
function failureTitle(cause: SetupFailureCause): MessageKey {
  if (cause.kind === "offline" || cause.kind === "other") return BANNER_FAILURES[cause.kind];
  return connectorSetupFailureKey(cause);
}

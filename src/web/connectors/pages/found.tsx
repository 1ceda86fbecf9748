import type { ConnectorBuiltIn, FoundConnector } from "@mivo/shared/connectors/store";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { CONNECTOR_BROWSE_HASH } from "../../router/hashes";
import { navigate } from "../../router/router";
import type { AccountState } from "../../stores/account";
import { StatusStrip } from "../../ui/banner";
import type { ConnectorClient } from "../client";
import { useReading } from "../reading";

// The person's AI apps have connectors already. Mivo offers once for each account to bring them in.

/** Where the page remembers that an account has looked through them; null while nobody is signed in. */
export const connectorsFoundStorageKey = (account: AccountState["account"]): string | null =>
  account && `mivo.connectors.found.${JSON.stringify([account.organization_id, account.user_id])}`;

export function wasReviewed(key: string | null): boolean {
  try {
    return key !== null && localStorage.getItem(key) === "1";
  } catch {
    const report = new Error("Could not read connector review completion");
    reportHandledError(report, { site: "connectors.review.read" });
    return false;
  }
}

export function markReviewed(key: string | null): void {
  try {
    if (key !== null) localStorage.setItem(key, "1");
  } catch {
    const report = new Error("Could not save connector review completion");
    reportHandledError(report, { site: "connectors.review.write" });
  }
}

const NOTHING: readonly FoundConnector[] = [];

/** What the AI apps have, read once for each client; without a client nothing is looked for. */
export const useFoundConnectors = (client: ConnectorClient | null): readonly FoundConnector[] =>
  useReading(client, "found", (reader) => reader.found(), "connectors.rows").value ?? NOTHING;

interface FoundConnectorsBannerProps {
  readonly count: number;
  readonly onReview: () => void;
}

export function FoundConnectorsBanner({ count, onReview }: FoundConnectorsBannerProps) {
  const { text } = useI18n();
  return (
    <StatusStrip
      icon="sparkles"
      title={text("connectors.found.banner", { count })}
      action={{
        label: text("connectors.found.review"),
        track: "connectors.found.review",
        onClick: onReview,
      }}
    />
  );
}

export const openConnectorBrowse = (): void => navigate(CONNECTOR_BROWSE_HASH);

export function connectorsIntroKey(builtIns: readonly ConnectorBuiltIn[]): MessageKey {
  if (builtIns.length === 0) return "connectors.intro";
  return builtIns.some((builtIn) => builtIn.off_by_default)
    ? "connectors.builtIn.introLinux"
    : "connectors.builtIn.intro";
}

/** Whether a command counts on the folder that its AI app runs it in. */
export function needsProjectFolder({
  definition: { transport },
  sources,
  ignored,
}: Pick<FoundConnector, "definition" | "sources" | "ignored">): boolean {
  if (transport.type !== "stdio") return false;
  return (
    sources.some(({ project }) => project !== undefined) ||
    ignored?.includes("cwd") === true ||
    [transport.command, ...(transport.args ?? [])].some((part) => /^(?:\.\.?\/|\.\\)/.test(part))
  );
}

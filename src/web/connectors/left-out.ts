import type { ConnectorLeftOut } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { useEffect, useMemo } from "react";
import { featureOff } from "../device/bridge";
import { aiAppName } from "../engines/apps/names";
import { useStoreSelector } from "../hooks/use-store";
import type { I18n } from "../i18n/use-i18n";
import { connectorSettingsRoute } from "../router/hashes";
import { navigate } from "../router/router";
import { getSessionStatuses } from "../stores/sessions";
import type { BannerAction } from "../ui/banner";
import { useConnectorsClient } from "./client";
import { connectorSetupFailureKey } from "./setup";

// The AI app of a chat starts without a connector that cannot be used. The Runtime says which ones and why.

/** What a session's status says about its chat's connectors. */
export type ConnectorsOfSession = Pick<SessionStatus, "harness" | "connector_report">;

const connectorReportKey = ({
  connector_id,
  reason,
}: Pick<ConnectorLeftOut, "connector_id" | "reason">): string => `${connector_id}:${reason}`;

const NOTHING: readonly ConnectorLeftOut[] = [];

const reportOf = (chatId: string, status: ConnectorsOfSession | null) =>
  status?.connector_report?.chat_id === chatId ? status.connector_report : null;

/** By chat: what the person has seen to since the AI app started. */
const fixedStore = createExternalStore<ReadonlyMap<string, ReadonlySet<string>>>(new Map());

export function setConnectorReports(chatId: string, fixed: ReadonlySet<string>): void {
  setStoreEntry(fixedStore, chatId, fixed.size === 0 ? null : fixed);
}

/** What the chat went without and still needs the person. */
export function useLeftOutConnectors(
  chatId: string,
  status: ConnectorsOfSession | null,
): readonly ConnectorLeftOut[] {
  const client = useConnectorsClient();
  const leftOut = (client && reportOf(chatId, status)?.left_out) ?? NOTHING;
  const fixed = useStoreSelector(fixedStore, (chats) => chats.get(chatId));
  // The same may go wrong again later.
  useEffect(() => {
    if (!fixed || !client) return;
    const reported = leftOut.map(connectorReportKey).filter((key) => fixed.has(key));
    if (reported.length < fixed.size) setConnectorReports(chatId, new Set(reported));
  }, [chatId, client, leftOut, fixed]);
  return useMemo(
    () => (fixed ? leftOut.filter((item) => !fixed.has(connectorReportKey(item))) : leftOut),
    [leftOut, fixed],
  );
}

/** The connector of a chat that the person is seeing to. */
interface ConnectorFixPrompt {
  readonly chatId: string;
  readonly connectorId: string;
  readonly mode: "key" | "signIn";
}

const promptStore = createExternalStore<ConnectorFixPrompt | null>(null);

export const setConnectorReportPrompt: (prompt: ConnectorFixPrompt | null) => void = promptStore.set;

export const useConnectorReportPrompt = (chatId: string): ConnectorFixPrompt | null =>
  useStoreSelector(promptStore, (prompt) => (prompt?.chatId === chatId ? prompt : null));

export function dismissConnectorReport(
  chatId: string,
  item: Pick<ConnectorLeftOut, "connector_id" | "reason">,
): void {
  setConnectorReports(chatId, new Set(fixedStore.getSnapshot().get(chatId)).add(connectorReportKey(item)));
  setConnectorReportPrompt(null);
}

/** No chat asks for what the person has just seen to, wherever that was. */
export function noteConnectorFixed(connectorId: string, reason: "missing_key" | "sign_in_expired"): void {
  for (const { connector_report: report } of getSessionStatuses().values()) {
    const item = report?.left_out.find((each) => each.connector_id === connectorId && each.reason === reason);
    if (report && item) dismissConnectorReport(report.chat_id, item);
  }
}

/** Why the chat went without a connector, unless its own state says so already. */
function connectorChatProblem(
  { reason, setup_failure }: ConnectorLeftOut,
  app: string,
  text: I18n["text"],
): string | null {
  switch (reason) {
    case "ai_app_refused":
      return text("connectors.row.refused", { app });
    case "setup_failed":
      return text(connectorSetupFailureKey(setup_failure?.cause));
    case "could_not_connect":
      return text("connectors.row.couldNotConnect");
    case "unsupported_by_ai_app":
      return text("connectors.row.unsupported", { app });
    case "missing_key":
    case "sign_in_expired":
      return null;
  }
}

/** By connector: why the chat went without it. */
export function useConnectorChatProblem(
  chatId: string,
  status: ConnectorsOfSession | null,
  text: I18n["text"],
): (connectorId: string) => string | null {
  const leftOut = useLeftOutConnectors(chatId, status);
  const app = aiAppName(status?.harness ?? "");
  return (id) => {
    const item = leftOut.find(({ connector_id }) => connector_id === id);
    return item ? connectorChatProblem(item, app, text) : null;
  };
}

interface AddedByApp {
  /** The AI app's name. */
  readonly app: string;
  readonly names: readonly string[];
}

/** What the AI app has by its own settings. */
export function connectorsAddedByApp(chatId: string, status: ConnectorsOfSession | null): AddedByApp | null {
  const names = reportOf(chatId, status)?.added_by_ai_app ?? [];
  return status && names.length > 0 ? { app: aiAppName(status.harness), names } : null;
}

interface LeftOutContext {
  readonly chatId: string;
  /** The AI app's name. */
  readonly app: string;
  readonly retry: BannerAction;
}

/** What is wrong with a connector that the chat went without, and what the person can do about it there. */
export function leftOutConnectorAction(
  { connector_id: connectorId, reason }: Pick<ConnectorLeftOut, "connector_id" | "reason">,
  { chatId, app, retry }: LeftOutContext,
  text: I18n["text"],
): { readonly detail: string; readonly action: BannerAction } {
  const primary = (track: BannerAction["track"], onClick: () => void): BannerAction => ({
    label: text(track),
    track,
    variant: "primary",
    onClick,
  });
  const view = primary("connectors.leftOut.viewConnector", () =>
    navigate(connectorSettingsRoute(connectorId)),
  );
  switch (reason) {
    case "missing_key":
      return {
        detail: text(
          featureOff("localHost") ? "connectors.leftOut.keyMissingWeb" : "connectors.leftOut.keyMissing",
        ),
        action: primary("connectors.detail.addKey", () =>
          setConnectorReportPrompt({ chatId, connectorId, mode: "key" }),
        ),
      };
    case "sign_in_expired":
      return {
        detail: text("connectors.leftOut.signInExpired"),
        action: primary("connectors.reconnect", () =>
          setConnectorReportPrompt({ chatId, connectorId, mode: "signIn" }),
        ),
      };
    case "ai_app_refused":
      return { detail: text("connectors.leftOut.refused", { app }), action: view };
    case "setup_failed":
      return { detail: text("connectors.setup.other"), action: retry };
    case "could_not_connect":
      return { detail: text("connectors.leftOut.couldNotConnect"), action: retry };
    case "unsupported_by_ai_app":
      return { detail: text("connectors.leftOut.unsupported", { app }), action: view };
  }
}

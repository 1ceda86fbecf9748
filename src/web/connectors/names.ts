import type { ConnectorBuiltIn, ConnectorEntry } from "@mivo/shared/connectors/store";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { I18n } from "../i18n/use-i18n";

/** A name as people know the app: without the words that say that it is a connector. */
export const cleanConnectorName = (name: string): string =>
  name
    .replace(/\bMCP\b(?:\s+servers?\b)?/gi, "")
    .trim()
    .replace(/^(?:the|for)(?:\s+|$)/i, "")
    .replace(/\s+/g, " ")
    .replace(/^[\s:—-]+|[\s:—-]+$/g, "");

interface Named {
  readonly entry: { readonly definition: Pick<ConnectorEntry["definition"], "name"> };
}

export const connectorName = ({ entry }: Named, text: I18n["text"]): string =>
  cleanConnectorName(entry.definition.name) || text("connectors.title");

/** The name of a tool that is built in; one of them is a product's. */
export const browserToolName = (key: ConnectorBuiltIn["key"], text: I18n["text"]): string =>
  key === "cua-driver" ? text("settings.browsers.computer.title") : "Claude in Chrome";

/** What a dialog for one key does, and for which where there are several. */
export const keyDialogTitle = (
  action: string,
  key: string,
  keys: Readonly<Record<string, boolean>>,
): string => (Object.keys(keys).length > 1 ? `${action}: ${key}` : action);

export const connectorSignInRowKey = ({ definition }: Pick<ConnectorEntry, "definition">): MessageKey =>
  definition.sign_in === true ? "connectors.row.signInNeeded" : "connectors.row.signInUnknown";

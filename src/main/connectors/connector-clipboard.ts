import { connectorRequests } from "@mivo/shared/bridge/requests/connectors";
import { redactedConnectorUrl } from "@mivo/shared/connectors/address";
import {
  type ConnectorClipboardReply,
  type ConnectorClipboardRequest,
  StoredConnectorSchema,
} from "@mivo/shared/connectors/credentials";
import type { ConnectorStoreRequest } from "@mivo/shared/connectors/store";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { connectorTools } from "@mivo/shared/runtime/protocol/tools/connectors";
import { z } from "zod";
import { registerChannel } from "../app/request-channel";
import type { HostChannels } from "../host";
import { reportMainError } from "../process/errors";

const MAX_CHARACTERS = 4096;
const CAPTURE_MS = 60_000;

export interface ConnectorClipboardDeps {
  readonly tools: RuntimeCaller;
  /** Keeps a value out of all reports from now on. */
  readonly rememberSecret: (value: string) => void;
  readonly readClipboard: () => string | null;
}

type RequestOf<Kind> = Extract<ConnectorClipboardRequest, { readonly kind: Kind }>;
type SaveRequest = RequestOf<"save">;
type Mode = RequestOf<"capture">["mode"];

/** A value that was copied before the person has finished the form that it belongs to. */
interface Capture {
  readonly accountVersion: number;
  readonly mode: Mode;
  readonly value: string;
  readonly timer: NodeJS.Timeout;
  isSaving: boolean;
}

const StoreReplySchema = z.object({ result: z.object({ entry: StoredConnectorSchema }) });

export function registerConnectorClipboardIpc(channels: HostChannels, deps: ConnectorClipboardDeps): void {
  /** By the page that asked; only its main frame may ask. */
  const captures = new Map<number, Capture>();

  const drop = (page: number) => {
    clearTimeout(captures.get(page)?.timer);
    captures.delete(page);
  };

  const capture = (page: number, { account_version, mode }: RequestOf<"capture">): boolean => {
    drop(page);
    const value = readSecret(deps, mode);
    if (value === undefined) return false;
    const timer = setTimeout(() => captures.delete(page), CAPTURE_MS).unref();
    captures.set(page, { accountVersion: account_version, mode, value, timer, isSaving: false });
    return true;
  };

  const save = async (page: number, request: SaveRequest): Promise<ConnectorClipboardReply> => {
    const { mode } = request.target;
    const held = request.source === "captured" ? captures.get(page) : undefined;
    const isUsable =
      held?.accountVersion === request.connector.account_version && held.mode === mode && !held.isSaving;
    const value = request.source === "clipboard" ? readSecret(deps, mode) : isUsable ? held.value : undefined;
    const connector = value === undefined ? undefined : withSecret(request, value);
    if (!connector) return false;

    if (held) held.isSaving = true;
    try {
      const { connector_store } = connectorTools.runtime_admin;
      const stored = await deps.tools.call(connector_store, { connector }, { deferRefusalReport: true });
      if (!stored.ok) throw stored.cause;
      const reply = StoreReplySchema.safeParse(stored.data).data;
      if (!reply) return false;
      if (held && captures.get(page) === held) drop(page);
      return request.receipt ? reply.result.entry : true;
    } finally {
      if (held) held.isSaving = false;
    }
  };

  registerChannel(channels, connectorRequests.connectorClipboard, {
    refuse: () => false,
    async handle(request, { page: { id } }): Promise<ConnectorClipboardReply> {
      try {
        switch (request.kind) {
          case "discard":
            drop(id);
            return true;
          case "capture":
            return capture(id, request);
          case "save":
            return await save(id, request);
        }
      } catch {
        // What went wrong may quote the value: only the fact is reported.
        const report = new Error("Connector clipboard operation failed");
        reportMainError(report, { site: "main.connector-clipboard" });
        return false;
      }
    },
  });
}

/** The clipboard's text, if it can be what the mode asks for. */
function readSecret(
  { readClipboard, rememberSecret }: ConnectorClipboardDeps,
  mode: Mode,
): string | undefined {
  const text = readClipboard();
  if (!text || text.length > MAX_CHARACTERS) return undefined;
  if (mode === "address" && !isSecretAddress(text)) return undefined;
  rememberSecret(text);
  return text;
}

/** An address without a secret in it has no need to be kept from the page. */
function isSecretAddress(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password } = new URL(text);
  return protocol === "https:" && !username && !password && redactedConnectorUrl(text) !== null;
}

/**
 * The connector as the Runtime stores it. One from the registry has its own address. The rest of a definition goes
 * through as the page gave it: the Runtime checks it.
 */
function withSecret({ target, connector }: SaveRequest, value: string): ConnectorStoreRequest | undefined {
  if (target.mode === "key") return { ...connector, keys: { [target.name]: value } } as ConnectorStoreRequest;
  if (connector.kind === "add_registry") return undefined;
  const { transport: type = "http", headers } = target;
  const transport = { type, url: value, ...(headers && { headers }) };
  return { ...connector, definition: { ...connector.definition, transport } } as ConnectorStoreRequest;
}

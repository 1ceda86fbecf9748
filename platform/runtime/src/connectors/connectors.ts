import { isPlainHttpsAddress } from "@mivo/shared/connectors/address";
import type { ConnectorAuthorization } from "@mivo/shared/connectors/registry";
import type {
  ConnectorBuiltIn,
  ConnectorDefinition,
  ConnectorDelivery,
  ConnectorEntry,
  ConnectorImportResult,
  ConnectorKeys,
  ConnectorPage,
  ConnectorSignInRequest,
  ConnectorSignInState,
  ConnectorStoreRequest,
} from "@mivo/shared/connectors/store";
import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { readLocalAccount } from "../account/local-account";
import type { RuntimeContext } from "../context";
import type { Environment } from "../harness/environment";
import { refuse } from "../refusal";
import { errorText } from "../runtime/log";
import { secretsOpen } from "../secrets/secret-files";
import { findCatalogEntry } from "./catalog";
import { type ChatConnectors, createChatConnectors } from "./chat-connectors";
import { keyNames, referenceTo, showsKey } from "./definition";
import { type ConnectorDoor, createConnectorDoor } from "./door";
import { findConnectors } from "./found-connectors";
import { createPackages } from "./packages";
import { COMPUTER_USE_ID, createPlaces, IS_COMPUTER_OFF_BY_DEFAULT } from "./places";
import { probeAddress } from "./probe-address";
import { createSavedConnectors, type SavedConnector } from "./saved-connectors";
import { createSignIns, SIGNED_IN_PATH, type SignIns } from "./sign-ins";

const PAGE_ENTRIES = 100;

export interface Connectors
  extends Omit<ChatConnectors, "deliveryOf" | "refusedBy">,
    Omit<ConnectorDoor, "closeDoor"> {
  /** Whether coworkers can use the computer only where the person turned it on. */
  readonly isComputerOffByDefault: boolean;
  /** Answers the application. Writes are refused with `state_version_conflict` after a change of the account. */
  answer(request: ConnectorStoreRequest): Promise<object>;
  signIn(request: ConnectorSignInRequest): Promise<ConnectorSignInState>;
  /** Whether the server at an address lets in those who have not signed in. */
  authorizationOf(address: string): Promise<ConnectorAuthorization>;
  /** Takes in what the browser brings back from a sign-in. */
  signedIn: SignIns["finish"];
  /** Ends what still runs or is being installed. */
  stop(): Promise<void>;
}

/** Servers that give coworkers further tools: what the person has added, and who gets it. */
export function createConnectors(
  context: Pick<
    RuntimeContext,
    | "database"
    | "directory"
    | "records"
    | "ownership"
    | "notices"
    | "desktop"
    | "log"
    | "now"
    | "fenceForLooks"
  >,
  environment: Environment,
  origin: () => string,
  turnedComputerOn: () => void,
): Connectors {
  /** In which the AI apps work as they do without Mivo. */
  const persons = { ...environment, CODEX_HOME: environment.MIVO_PERSONAL_CODEX_HOME };
  const saved = createSavedConnectors(context);
  const places = createPlaces(context);
  const packages = createPackages(context, environment);
  const signIns = createSignIns(context, () => origin() + SIGNED_IN_PATH);
  const { closeDoor, ...door } = createConnectorDoor(context.directory, origin);
  const { deliveryOf, refusedBy, ...chats } = createChatConnectors(
    context,
    saved,
    places,
    packages,
    signIns,
    environment,
  );

  /** The account that a request is for. Each write names the one that it was made for. */
  function accountFor(request: ConnectorStoreRequest | ConnectorSignInRequest): {
    readonly version: number;
    readonly owner: RecordOwner;
  } {
    const { version, account } = readLocalAccount(context.database);
    if ("account_version" in request && request.account_version !== version)
      refuse("state_version_conflict", "Another account was selected meanwhile", { version });
    return { version, owner: account ?? refuse("invalid_state", "Nobody is signed in on this computer") };
  }

  function find(owner: RecordOwner, id: string): SavedConnector {
    return saved.get(owner, id) ?? refuse("invalid_params", "There is no such connector", { field: "id" });
  }

  function list(owner: RecordOwner, after: string | undefined): ConnectorPage {
    const entries = saved.list(owner, after).slice(0, PAGE_ENTRIES).map(entryOf);
    const next_after = entries.length === PAGE_ENTRIES ? (entries.at(-1)?.id ?? null) : null;
    const built_ins = after === undefined ? builtIns() : [];
    return { entries, next_after, ...(built_ins.length > 0 && { built_ins }) };
  }

  function builtIns(): readonly ConnectorBuiltIn[] {
    if (!context.desktop.computerUseHost) return [];
    const computer = { id: COMPUTER_USE_ID, key: "cua-driver", built_in: true } as const;
    return [{ ...computer, ...(IS_COMPUTER_OFF_BY_DEFAULT && { off_by_default: true }) }];
  }

  function statusOf({
    id,
    definition,
    keys,
    address,
  }: SavedConnector): Omit<ConnectorKeys, "account_version"> {
    const names = new Set([...keyNames(definition), ...Object.keys(keys)]);
    const policy_refusal = refusedBy(id);
    return {
      keys: Object.fromEntries([...names].map((name) => [name, saved.hasValue(keys[name])])),
      ...(isPrivate(definition) ? { address_set: saved.hasValue(address) } : {}),
      ...(policy_refusal && { policy_refusal }),
    };
  }

  async function bringIn(owner: RecordOwner, ids: readonly string[]): Promise<ConnectorImportResult> {
    await secretsOpen(context.directory);
    const servers = new Map((await findConnectors(persons)).map((server) => [server.found.id, server]));
    const there = saved.list(owner);
    const results = ids.map((id): ConnectorImportResult["results"][number] => {
      const server = servers.get(id);
      if (!server) return { id, status: "missing" };
      if (there.some((connector) => saved.isSame(connector, server))) return { id, status: "exists" };
      try {
        saved.save(owner, server.definition, { foundAs: id });
        return { id, status: "imported" };
      } catch (error) {
        context.log("error", "A connector could not be brought in", { error: errorText(error) });
        return { id, status: "failed" };
      }
    });
    return { results };
  }

  const setupOf = ({ definition: { registry_package } }: SavedConnector) =>
    registry_package ? packages.status(registry_package) : null;

  /** A local package of the catalog as a connector. Sites are added by their address. */
  async function definitionOf(registry_id: string, name: string): Promise<ConnectorDefinition> {
    const entry = await findCatalogEntry(context.desktop, registry_id, name);
    if (entry?.transport.type !== "stdio")
      return refuse("invalid_params", "The catalog has no such package", { field: "registry_id" });
    const { registry, package: packageName, version, key } = entry.transport;
    const registry_package = { registry, package: packageName, ...(version ? { version } : {}) };
    const env = key ? { env: { [key.name]: referenceTo(key.name) } } : {};
    const command = registry === "npm" ? "npx" : "uvx";
    const transport = { type: "stdio" as const, command, args: [packageName], ...env };
    return { name, description: entry.description, registry_id, registry_package, transport };
  }

  function deliveryTo(id: string, connector: string): ConnectorDelivery {
    const chat = context.records.read("chats", id)?.value;
    return chat ? deliveryOf(chat.active_session_id, { id, ...chat }, connector) : { state: "off" };
  }

  async function answer(request: ConnectorStoreRequest): Promise<object> {
    const { version: account_version, owner } = accountFor(request);
    switch (request.kind) {
      case "list":
        return list(owner, request.after);
      case "get":
        return { entry: entryOf(find(owner, request.id)) };
      case "status":
        return { account_version, ...(request.id ? statusOf(find(owner, request.id)) : {}) };
      case "found":
        return { found: (await findConnectors(persons)).map(({ found }) => found) };
      case "import":
        return bringIn(owner, request.ids);
      case "add":
        requireUsable(request.definition);
        return { entry: entryOf(saved.save(owner, request.definition, { keys: request.keys })) };
      case "edit": {
        requireUsable(request.definition);
        const before = { ...find(owner, request.id), version: request.if_version };
        return { entry: entryOf(saved.save(owner, request.definition, { keys: request.keys, before })) };
      }
      case "remove":
        saved.remove(owner, find(owner, request.id), request.if_version);
        signIns.forget(request.id);
        return { deleted: true };
      case "list_scope":
        return places.placeOf(request.scope);
      case "list_scopes":
        return places.list(context.ownership.isOthers);
      case "set_scope": {
        const { connector_id, scope, enabled, if_version } = request;
        const id = connector_id === COMPUTER_USE_ID ? connector_id : find(owner, connector_id).id;
        const place = places.set(scope, id, enabled, if_version);
        if (id === COMPUTER_USE_ID && enabled) turnedComputerOn();
        return place;
      }
      case "delivery_status":
        return deliveryTo(request.chat_id, request.connector_id);
      case "list_deliveries":
        return { deliveries: request.chat_ids.map((chat) => deliveryTo(chat, request.connector_id)) };
      case "add_registry": {
        const definition = await definitionOf(request.registry_id, request.name);
        const connector = saved.save(owner, definition, { keys: request.keys });
        setupOf(connector);
        return { entry: entryOf(connector) };
      }
      case "setup_status":
        return { setup: setupOf(find(owner, request.id)) };
      case "retry_setup": {
        const { registry_package } = find(owner, request.id).definition;
        return { setup: registry_package ? packages.tryAgain(registry_package) : null };
      }
    }
  }

  return {
    ...chats,
    ...door,
    isComputerOffByDefault: IS_COMPUTER_OFF_BY_DEFAULT,
    answer,
    async signIn(request) {
      const { transport } = find(accountFor(request).owner, request.id).definition;
      if (transport.type === "stdio" || transport.private_address)
        return refuse("invalid_params", "The connector has no sign-in", { field: "id" });
      return signIns.answer(request, transport);
    },
    async authorizationOf(address) {
      if (!isPlainHttpsAddress(address))
        refuse("invalid_params", "This is no plain https address", { field: "prepare_address" });
      const { state } = await probeAddress("http", address);
      const answers = {
        open: "public",
        refused: "required",
        unreachable: "unknown",
        unknown: "unknown",
      } as const;
      return { authorization: answers[state] };
    },
    signedIn: signIns.finish,
    async stop() {
      await Promise.all([packages.stop(), closeDoor()]);
    },
  };
}

const entryOf = ({ id, version, definition }: SavedConnector): ConnectorEntry => ({
  id,
  version,
  definition,
});

const isPrivate = ({ transport }: ConnectorDefinition) =>
  transport.type !== "stdio" && transport.private_address === true;

/** What is refused is not told: it may be a secret in the wrong place. */
function requireUsable({ name, transport }: ConnectorDefinition): void {
  if (name.trim() === "") refuse("invalid_params", "A connector needs a name", { field: "name" });
  if (transport.type === "stdio") {
    if (transport.command.trim() === "")
      refuse("invalid_params", "A connector needs a command", { field: "command" });
    if (showsKey(transport.args ?? []))
      refuse("invalid_params", "A key belongs in the connector's keys", { field: "args" });
  } else if (!URL.canParse(transport.url) || !/^https?:$/.test(new URL(transport.url).protocol)) {
    refuse("invalid_params", "The address is not one of the web", { field: "url" });
  }
}

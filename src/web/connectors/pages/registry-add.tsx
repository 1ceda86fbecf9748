/*
 * Turns a choice into a saved connector, be it a hosted entry of the catalog, a package that runs
 * locally, or an address or command given by hand. What an entry still lacks decides which dialog
 * mode and fields the person gets. On adding, a value that is passed in goes to the client with
 * the definition, while null means that the main process holds it and saves it from there. A
 * hosted service that wants a sign-in is put into state instead, which swaps the dialog for the
 * sign-in one.
 */
import { isPlainHttpsAddress } from "@mivo/shared/connectors/address";
import {
  type HostedTransport,
  type LocalRegistryTransport,
  type RegistryEntry,
  RegistryPublicHeaderValue,
} from "@mivo/shared/connectors/registry";
import type { ConnectorDefinition, ConnectorEntry } from "@mivo/shared/connectors/store";
import { useEffect, useEffectEvent, useState } from "react";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { HeadedDialog } from "../../ui/dialog";
import { Disclosure, RawText } from "../../ui/disclosure";
import { Field } from "../../ui/field";
import { LoadingLine } from "../../ui/loading-line";
import { AddConnectorByAddress } from "../add-by-address";
import type { ConnectorClient } from "../client";
import { ConnectorConfirmDialog, Note } from "../credential-dialogs";
import { type StoredConnector, saveConnectorFromClipboard } from "../requests";
import { connectorPackageLabel } from "../setup";
import { ConnectorSignInDialog } from "../sign-in-dialog";
import { RegistryPublisher } from "./registry-card";
import {
  connectorHeaderDefaults,
  connectorKeyFields,
  connectorUrlFrom,
  URL_VARIABLE,
} from "./registry-entry";

interface AddProps {
  readonly client: ConnectorClient;
  readonly accountVersion: number;
  readonly onClose: () => void;
}

interface RegistryAddProps extends AddProps {
  readonly entry: RegistryEntry;
  readonly onSaved: (connector: ConnectorEntry) => void;
}

/** Makes a connector of an entry of the catalog. */
export function RegistryEntryAdd(props: RegistryAddProps) {
  const { transport } = props.entry;
  return transport.type === "stdio" ? (
    <RegistryLocalAdd {...props} transport={transport} />
  ) : (
    <RegistryHostedAdd {...props} transport={transport} />
  );
}

type SaveRequest = Parameters<typeof saveConnectorFromClipboard>[0];

/** Saves what the main process holds together with the connector, and gives it on. */
async function saveCaptured(
  { client, onSaved }: Pick<RegistryAddProps, "client" | "onSaved">,
  save: Pick<SaveRequest, "target" | "connector">,
): Promise<boolean> {
  const stored = await saveConnectorFromClipboard({ kind: "save", source: "captured", ...save }, "");
  // Storing gives back an id but callers want the whole entry, so it is fetched before it is
  // handed on.
  const connector = stored && (await client.get(stored.id));
  if (connector) onSaved(connector);
  // The storing alone decides the answer: an entry that cannot be read back is not reported as a
  // failed save.
  return stored !== null;
}

/** Hands on what was added; false has the dialog say that it failed. */
function saved({ onSaved }: Pick<RegistryAddProps, "onSaved">, connector: ConnectorEntry | null): boolean {
  if (connector) onSaved(connector);
  return connector !== null;
}

/** An address that only who looks for it needs. */
export function ConnectorUrlDetails({ url }: { readonly url: string | null }) {
  const { text } = useI18n();
  // A hosted entry without a fixed address has nothing to disclose.
  if (url === null) return null;
  return (
    <Disclosure label={(isOpen) => text(isOpen ? "chat.ask.hideDetails" : "chat.ask.showDetails")}>
      <RawText text={url} />
    </Disclosure>
  );
}

type Typed = Readonly<Record<string, string>>;

/** What a hosted entry needs of the person. */
function hostedNeeds(transport: HostedTransport) {
  const { url, address_template, headers } = transport;
  const keyFields = connectorKeyFields(transport);
  // Only the first key field is asked for; it is undefined when the entry needs no key, which the
  // mode below relies on.
  const [key] = keyFields;
  const isOwnAddress = url === null && !address_template;
  // A key goes before an address. An entry with no url, no template and no key gets the address
  // mode; the same entry with a key gets the key mode, and its address becomes an ordinary field
  // through addressFields.
  const mode = key ? "key" : isOwnAddress ? "address" : "plain";
  // Only headers that the person must fill in are left: optional ones, secret ones and those with
  // a default are not asked for here.
  const plainHeaders = headers.filter(
    ({ secret, required, default_value }) => required && !secret && default_value === undefined,
  );
  // Without a template there is a single variable, which takes the address as a whole.
  const variables = address_template?.variables ?? [
    { name: URL_VARIABLE, description: transport.address_instructions },
  ];
  // In address mode the dialog asks for the address itself and passes it to add, so a field here
  // would ask twice.
  const addressFields = url === null && mode !== "address" ? variables : [];
  return { keyFields, key, mode, plainHeaders, addressFields } as const;
}

interface RegistryHostedAddProps extends RegistryAddProps {
  readonly transport: HostedTransport;
}

export function RegistryHostedAdd(props: RegistryHostedAddProps) {
  const { entry, transport, client, accountVersion, onClose, onSaved } = props;
  const { text } = useI18n();
  const { keyFields, key, mode, plainHeaders, addressFields } = hostedNeeds(transport);
  const [typedHeaders, setTypedHeaders] = useState<Typed>({});
  const [typedAddress, setTypedAddress] = useState<Typed>({});
  /** What is known of the service; undefined until it was asked. */
  const [probed, setProbed] = useState<ConnectorDefinition>();
  // Once set, this replaces every other dialog of the component.
  const [signIn, setSignIn] = useState<ConnectorDefinition | null>(null);

  // Fields keep the text as it was typed, spaces included; trimming happens on reading, so the
  // check and the saved header see the same value.
  const headerValue = (header: string) => typedHeaders[header]?.trim() ?? "";
  // A fixed address wins. Otherwise it is put together again on each render from what was typed,
  // so it may be incomplete until the fields are filled.
  const url = transport.url ?? connectorUrlFrom(transport.address_template, typedAddress);
  // Later entries win over earlier ones of the same name: a default gives way to a typed header,
  // and both give way to a key header.
  const headers = {
    ...connectorHeaderDefaults(transport),
    ...Object.fromEntries(plainHeaders.map(({ name }) => [name, headerValue(name)])),
    ...Object.fromEntries(keyFields.map(({ name, value }) => [name, value])),
  };
  // The name is a parameter because add gets it from the dialog, where it need not be the entry's
  // own. The catalog id goes along only if the client can take it.
  const definitionOf = (name: string) => ({
    name,
    description: entry.description,
    ...(client.supportsRegistryIds && { registry_id: entry.id }),
  });
  const reached = (name: string): ConnectorDefinition => ({
    ...definitionOf(name),
    transport: { type: transport.type, url, headers },
  });

  // True when nothing has to be typed: a fixed address, no key and no open header. Only then can
  // the service be asked before the person confirms.
  const isKnown = transport.url !== null && mode === "plain" && plainHeaders.length === 0;
  // An effect event sees the latest client and entry without being a dependency, so a new render
  // does not ask the service again.
  const probe = useEffectEvent(() => client.prepareHosted(reached(entry.name)));
  useEffect(() => {
    if (!isKnown) return;
    // An answer that comes after the dialog has gone, or after a newer run of the effect, is
    // dropped.
    let isCurrent = true;
    void probe().then((definition) => {
      if (!isCurrent) return;
      setProbed(definition);
      // A service that wants a sign-in skips the confirmation and goes straight to that dialog.
      if (definition.sign_in) setSignIn(definition);
    });
    return () => {
      isCurrent = false;
    };
  }, [isKnown]);

  // True means added, false has the dialog say that it failed, and "sign-in" says that another
  // dialog takes over and nothing was saved yet.
  async function add(name: string, value: string | null): Promise<boolean | "sign-in"> {
    if (mode === "address") {
      const { type } = transport;
      if (value !== null) {
        // The transport is built here from the given value, since the url above comes from address
        // fields, of which this mode has none.
        const definition = { ...definitionOf(name), transport: { type, url: value, headers } };
        return saved(props, await client.add(accountVersion, definition));
      }
      // The definition goes without a transport: the address is what was captured, so its type and
      // headers travel in the target instead.
      return saveCaptured(props, {
        target: { mode, transport: type, headers },
        connector: { kind: "add", account_version: accountVersion, definition: definitionOf(name) },
      });
    }
    const definition = reached(name);
    if (key && value === null)
      return saveCaptured(props, {
        target: { mode: "key", name: key.key },
        connector: { kind: "add", account_version: accountVersion, definition },
      });
    // The key travels beside the definition, under its own key name. The headers of the definition
    // hold only what the key field itself gives, not what the person entered.
    if (key && value !== null)
      return saved(props, await client.add(accountVersion, definition, { [key.key]: value }));
    // The earlier answer was asked for under the entry's name, so only its sign-in part is taken
    // over and the name given now stays. Entries with something to fill in were not asked about
    // before and are asked about at this point.
    const prepared = probed
      ? { ...definition, ...(probed.sign_in !== undefined && { sign_in: probed.sign_in }) }
      : await client.prepareHosted(definition);
    if (prepared.sign_in) {
      setSignIn(prepared);
      return "sign-in";
    }
    return saved(props, await client.add(accountVersion, prepared));
  }

  if (signIn)
    return (
      <ConnectorSignInDialog
        name={signIn.name}
        connector={{ definition: signIn }}
        client={client}
        accountVersion={accountVersion}
        summary={<RegistryPublisher entry={entry} />}
        details={<ConnectorUrlDetails url={transport.url} />}
        onClose={onClose}
        onChange={() => {}}
        onSaved={onSaved}
      />
    );
  // Until the service has answered it is open whether to confirm or to sign in, so the person can
  // only wait or cancel.
  if (isKnown && !probed)
    return (
      <HeadedDialog
        title={text("connectors.confirm.title", { name: entry.name })}
        width="lg"
        onClose={onClose}
        actions={
          <Button variant="secondary" track="common.cancel" onClick={onClose}>
            {text("common.cancel")}
          </Button>
        }
      >
        <RegistryPublisher entry={entry} />
        <LoadingLine role="status">{text("engines.status.loading")}</LoadingLine>
      </HeadedDialog>
    );

  // With no headers to fill in this is true at once. Otherwise each needs text after trimming and
  // has to fit the shared schema, or the dialog is not ready.
  const hasHeaders = plainHeaders.every(({ name }) => {
    const value = headerValue(name);
    return value !== "" && RegistryPublicHeaderValue.safeParse(value).success;
  });
  // Plain mode has no key, so this comes out undefined and the dialog gets no instructions at all.
  const instructions = mode === "address" ? transport.address_instructions : key?.description;
  return (
    <ConnectorConfirmDialog
      name={entry.name}
      mode={mode}
      accountVersion={accountVersion}
      summary={<RegistryPublisher entry={entry} hidePublisher={mode === "key"} />}
      {...(mode === "key" && { publisher: entry.publisher.name })}
      {...(instructions !== undefined && { publisherInstructions: instructions })}
      ready={hasHeaders && (addressFields.length === 0 || isPlainHttpsAddress(url))}
      beforeCredential={
        <>
          {addressFields.map(({ name, description }) => (
            <PrivateField
              key={name}
              label={addressFields.length === 1 ? text("connectors.address.address") : name}
              help={description}
              value={typedAddress[name] ?? ""}
              onChange={(value) => setTypedAddress({ ...typedAddress, [name]: value })}
            />
          ))}
          {plainHeaders.map(({ name, description }) => (
            <PrivateField
              key={name}
              label={name}
              help={description}
              value={typedHeaders[name] ?? ""}
              onChange={(value) => setTypedHeaders({ ...typedHeaders, [name]: value })}
            />
          ))}
        </>
      }
      details={<ConnectorUrlDetails url={transport.url} />}
      onAdd={add}
      onClose={onClose}
    />
  );
}

interface PrivateFieldProps {
  readonly label: string;
  readonly help: string | undefined;
  readonly value: string;
  readonly onChange: (value: string) => void;
}

const PrivateField = ({ help, ...field }: PrivateFieldProps) => (
  <Field kind="input" private required autoComplete="off" {...field} {...(help !== undefined && { help })} />
);

interface RegistryLocalAddProps extends RegistryAddProps {
  readonly transport: LocalRegistryTransport;
}

/** A package that the Runtime gets and runs on the person's computer. */
export function RegistryLocalAdd(props: RegistryLocalAddProps) {
  const { entry, transport, client, accountVersion, onClose } = props;
  const { text } = useI18n();
  const { key } = transport;

  async function add(name: string, value: string | null): Promise<boolean> {
    // Unlike for a hosted entry, no definition is put together here: the catalog id and the name
    // are all that goes along with the captured key.
    if (key && value === null)
      return saveCaptured(props, {
        target: { mode: "key", name: key.name },
        connector: { kind: "add_registry", account_version: accountVersion, registry_id: entry.id, name },
      });
    // Undefined when the package needs no key; a captured key has already left through the branch
    // above.
    const keys = key && value !== null ? { [key.name]: value } : undefined;
    return saved(props, await client.addRegistry(accountVersion, entry.id, name, keys));
  }

  return (
    <ConnectorConfirmDialog
      name={entry.name}
      mode={key ? "key" : "plain"}
      accountVersion={accountVersion}
      summary={<RegistryPublisher entry={entry} hidePublisher={key !== undefined} />}
      {...(key && { publisher: entry.publisher.name })}
      {...(key?.description !== undefined && { publisherInstructions: key.description })}
      beforeStartsOff={
        <Note>
          {text(featureOff("localHost") ? "connectors.setup.addNoteWeb" : "connectors.setup.addNote")}
        </Note>
      }
      details={<ConnectorUrlDetails url={connectorPackageLabel(transport, text)} />}
      onAdd={add}
      onClose={onClose}
    />
  );
}

interface ManualConnectorAddProps extends AddProps {
  readonly onSaved: (connector: StoredConnector) => void;
}

/** By its address or its command, for a connector that the catalog need not know. */
export function ManualConnectorAdd({ client, accountVersion, onClose, onSaved }: ManualConnectorAddProps) {
  // Holds the prepared definition once the service turns out to want a sign-in, and takes the
  // address dialog away.
  const [signIn, setSignIn] = useState<ConnectorDefinition | null>(null);
  if (signIn)
    return (
      <ConnectorSignInDialog
        name={signIn.name}
        connector={{ definition: signIn }}
        client={client}
        accountVersion={accountVersion}
        onClose={onClose}
        onChange={() => {}}
        onSaved={onSaved}
      />
    );
  return (
    <AddConnectorByAddress
      accountVersion={accountVersion}
      onClose={onClose}
      onSaved={onSaved}
      onPrepare={async (definition) => {
        const prepared = await client.prepareHosted(definition);
        // A definition without a sign-in goes back to the address dialog to be added there. With
        // one, null says that there is nothing to add at this point, as the sign-in dialog now
        // does the saving.
        if (!prepared.sign_in) return prepared;
        setSignIn(prepared);
        return null;
      }}
      onAdd={(definition, keys) => client.add(accountVersion, definition, keys)}
    />
  );
}

import { redactedConnectorUrl, urlSecrets } from "@mivo/shared/connectors/address";
import { credentialOption } from "@mivo/shared/connectors/command-line";
import type { ConnectorDefinition, ConnectorTransport } from "@mivo/shared/connectors/store";
import { isCredentialName } from "@mivo/shared/redaction/credential-names";
import { KEY_SCHEME, replaceSecrets } from "@mivo/shared/redaction/secrets-in-text";

/** Stands in a definition where a saved key belongs. */
const REFERENCE = /\$\{([A-Za-z_][A-Za-z0-9_]*)\}/g;
export const referenceTo = (key: string) => `\${${key}}`;

/** The same among a command's arguments. Other references there are the program's own affair. */
const ARGUMENT_REFERENCE = /\$\{(CONNECTOR_KEY_\d+)\}/g;

type Texts = Readonly<Record<string, string>>;

/** The keys that a connector needs, by the names under which its definition refers to them. */
export function keyNames({ transport }: ConnectorDefinition): readonly string[] {
  const texts =
    transport.type === "stdio"
      ? [
          ...(transport.args ?? []).flatMap((arg) => arg.match(ARGUMENT_REFERENCE) ?? []),
          ...Object.values(transport.env ?? {}),
        ]
      : [transport.url, ...Object.values(transport.headers ?? {})];
  return [...new Set(texts.flatMap((text) => Array.from(text.matchAll(REFERENCE), ([, name = ""]) => name)))];
}

export const fillIn = (text: string, keys: Texts): string =>
  text.replace(REFERENCE, (reference, name: string) => keys[name] ?? reference);

export const fillInArgument = (text: string, keys: Texts): string =>
  text.replace(ARGUMENT_REFERENCE, (reference, name: string) => keys[name] ?? reference);

/** Names for keys that have none of their own. */
function keyNamer(taken: Iterable<string>): () => string {
  const names = new Set(taken);
  return () => {
    let number = 1;
    while (names.has(`CONNECTOR_KEY_${number}`)) number += 1;
    names.add(`CONNECTOR_KEY_${number}`);
    return `CONNECTOR_KEY_${number}`;
  };
}

const refersToKey = (arg: string) => arg.search(ARGUMENT_REFERENCE) >= 0;

/** Whether an option hands over a key that anyone who sees the definition could read. */
export const showsKey = (args: readonly string[]): boolean =>
  args.some((_, index) => {
    const option = credentialOption(args, index);
    return option !== null && !refersToKey(args[index + option.length - 1] ?? "");
  });

/** A text with references in place of the secrets in it. */
function hideSecrets(text: string, keep: (secret: string) => string): string {
  if (redactedConnectorUrl(text) === null) return replaceSecrets(text, "setting", keep);
  const secrets = [...new Set(urlSecrets(new URL(text)))];
  // One that is written in another way, with escapes, cannot be cut out.
  if (!secrets.every((secret) => text.includes(secret))) return keep(text);
  return secrets.reduce((shown, secret) => {
    const reference = keep(secret);
    return shown.replaceAll(secret, () => reference);
  }, text);
}

/** A command's arguments with references in place of the keys in them, and those keys. */
export function separateArguments(
  args: readonly string[],
  nextKey = keyNamer(keyNames({ name: "", transport: { type: "stdio", command: "", args: [...args] } })),
): {
  readonly args: string[];
  readonly keys: Texts;
} {
  const keys: Record<string, string> = {};
  const keep = (secret: string) => {
    const key = nextKey();
    keys[key] = secret;
    return referenceTo(key);
  };
  const shown = args.map((arg, index) => {
    if (refersToKey(arg)) return arg;
    if (credentialOption(args, index)?.length === 1) {
      const value = arg.indexOf("=") + 1;
      return arg.slice(0, value) + keep(arg.slice(value));
    }
    return credentialOption(args, index - 1)?.length === 2 ? keep(arg) : hideSecrets(arg, keep);
  });
  return { args: shown, keys };
}

/** A definition that anyone may see, and the secrets that it had in it. */
interface SeparatedDefinition {
  readonly definition: ConnectorDefinition;
  readonly keys: Texts;
  readonly address: string | null;
}

export function separateSecrets(definition: ConnectorDefinition): SeparatedDefinition {
  const { transport } = definition;
  const keys: Record<string, string> = {};
  const nextKey = keyNamer(keyNames(definition));
  const keepAs = (key: string, secret: string) => {
    keys[key] = secret;
    return referenceTo(key);
  };
  /** Puts references in place of the secrets among some named values. */
  function withoutKeys(texts: Texts, nameKey: (name: string) => string): Record<string, string> {
    const shown = Object.entries(texts).map(([name, text]) => {
      if (text === "" || text.search(REFERENCE) >= 0) return [name, text];
      if (!isCredentialName(name, "header"))
        return [name, hideSecrets(text, (secret) => keepAs(nextKey(), secret))];
      const [scheme = ""] = KEY_SCHEME.exec(text) ?? [];
      return [name, scheme + keepAs(nameKey(name), text.slice(scheme.length))];
    });
    return Object.fromEntries(shown);
  }

  if (transport.type === "stdio") {
    const { args, env } = transport;
    const separated = args && separateArguments(args, nextKey);
    const shown: ConnectorTransport = {
      ...transport,
      ...(separated && { args: separated.args }),
      ...(env && { env: withoutKeys(env, (name) => name) }),
    };
    return {
      definition: { ...definition, transport: shown },
      keys: { ...separated?.keys, ...keys },
      address: null,
    };
  }
  const { type, url, headers } = transport;
  const site = redactedConnectorUrl(url);
  const shown: ConnectorTransport = {
    type,
    url: site ?? url,
    ...(site === null ? {} : { private_address: true }),
    ...(headers ? { headers: withoutKeys(headers, nextKey) } : {}),
  };
  return { definition: { ...definition, transport: shown }, keys, address: site === null ? null : url };
}

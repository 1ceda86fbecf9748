import { isCredentialName, redactedConnectorUrl } from "@mivo/shared/connectors/address";
import type { ConnectorDefinition, ConnectorTransport } from "@mivo/shared/connectors/store";

/** Stands in a definition where a saved key belongs. */
const REFERENCE = /\$\{([A-Za-z_][A-Za-z0-9_]*)\}/g;
export const referenceTo = (key: string) => `\${${key}}`;

type Texts = Readonly<Record<string, string>>;

/** The keys that a connector needs, by the names under which its definition refers to them. */
export function keyNames({ transport }: ConnectorDefinition): readonly string[] {
  const texts =
    transport.type === "stdio"
      ? Object.values(transport.env ?? {})
      : [transport.url, ...Object.values(transport.headers ?? {})];
  return [...new Set(texts.flatMap((text) => Array.from(text.matchAll(REFERENCE), ([, name = ""]) => name)))];
}

export const fillIn = (text: string, keys: Texts): string =>
  text.replace(REFERENCE, (reference, name: string) => keys[name] ?? reference);

/** A definition that anyone may see, and the secrets that it had in it. */
interface SeparatedDefinition {
  readonly definition: ConnectorDefinition;
  readonly keys: Texts;
  readonly address: string | null;
}

export function separateSecrets(definition: ConnectorDefinition): SeparatedDefinition {
  const { transport } = definition;
  const keys: Record<string, string> = {};
  /** Puts references in place of the secret values among some named ones. */
  function withoutKeys(texts: Texts, nameKey: (name: string) => string): Record<string, string> {
    const shown = Object.entries(texts).map(([name, text]) => {
      if (text === "" || text.search(REFERENCE) >= 0 || !isCredentialName(name, "header"))
        return [name, text];
      // The word in front of a key says how it is used and is no secret.
      const [scheme = ""] = /^(?:Bearer|Basic|Token|API-?Key)\s+/i.exec(text) ?? [];
      const key = nameKey(name);
      keys[key] = text.slice(scheme.length);
      return [name, scheme + referenceTo(key)];
    });
    return Object.fromEntries(shown);
  }

  if (transport.type === "stdio") {
    const { env } = transport;
    const shown: ConnectorTransport = env
      ? { ...transport, env: withoutKeys(env, (name) => name) }
      : transport;
    return { definition: { ...definition, transport: shown }, keys, address: null };
  }
  const { type, url, headers } = transport;
  const taken = new Set(keyNames(definition));
  const nextKey = () => {
    let number = 1;
    while (taken.has(`CONNECTOR_KEY_${number}`)) number += 1;
    taken.add(`CONNECTOR_KEY_${number}`);
    return `CONNECTOR_KEY_${number}`;
  };
  const site = redactedConnectorUrl(url);
  const shown: ConnectorTransport = {
    ...{ type, url: site ?? url },
    ...(site === null ? {} : { private_address: true }),
    ...(headers ? { headers: withoutKeys(headers, nextKey) } : {}),
  };
  return { definition: { ...definition, transport: shown }, keys, address: site === null ? null : url };
}

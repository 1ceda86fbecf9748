import { ADDRESS_TEMPLATE_VARIABLE, type HostedTransport } from "@mivo/shared/connectors/registry";

// How an entry of the catalog becomes a connector: the headers and the address that it is reached with.

type Headers = HostedTransport["headers"];
type AddressTemplate = HostedTransport["address_template"];

/** What the person's own address is called where the entry gives no template for it. */
export const URL_VARIABLE = "url";

interface ConnectorKeyField {
  /** The header's name. */
  readonly name: string;
  /** The header's value, which refers to the key. */
  readonly value: string;
  readonly description: string | undefined;
  /** The name under which the key is saved. */
  readonly key: string;
}

/** One for each header that holds a secret. */
export const connectorKeyFields = ({
  headers,
}: {
  readonly headers: Headers;
}): readonly ConnectorKeyField[] =>
  headers
    .filter(({ secret }) => secret)
    .map(({ name, description, scheme, value_template }, index) => {
      const key = `CONNECTOR_KEY_${index + 1}`;
      const template = value_template ?? (scheme ? `${scheme} {key}` : "{key}");
      // A replacement text would give "$" a meaning.
      return { name, value: template.replace(/\{key\}/i, () => `\${${key}}`), description, key };
    });

/** The headers that anybody may see, as the publisher filled them in. */
export const connectorHeaderDefaults = ({
  headers,
}: {
  readonly headers: Headers;
}): Readonly<Record<string, string>> =>
  Object.fromEntries(
    headers.flatMap(({ name, secret, default_value }) =>
      secret || default_value === undefined ? [] : [[name, default_value]],
    ),
  );

/** The address with what the person typed for each of its variables; empty while one is missing. */
export function connectorUrlFrom(
  template: AddressTemplate,
  values: Readonly<Record<string, string | undefined>>,
): string {
  const typed = (name: string) => values[name]?.trim() ?? "";
  if (!template) return typed(URL_VARIABLE);
  if (template.variables.some(({ name }) => typed(name) === "")) return "";
  return template.url.replace(ADDRESS_TEMPLATE_VARIABLE, (_, name: string) =>
    encodeURIComponent(typed(name).replace(/\p{Surrogate}/gu, "\ufffd")).replaceAll("%3A", ":"),
  );
}

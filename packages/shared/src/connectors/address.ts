import { ENDPOINTS } from "../bridge/endpoints";
import { isCredentialName } from "../redaction/credential-names";

// Which parts of a connector's address, headers and arguments are secret, and how an address is shown.

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** Bits per character from which a long segment counts as random. */
const RANDOM_ENTROPY = 3.65;

/** Whether a segment of a path looks like a token, not like a name or an id. */
export function isRandomLookingSegment(segment: string): boolean {
  return /^[\w-]{24,}$/.test(segment) && !UUID.test(segment) && entropyOf(segment) >= RANDOM_ENTROPY;
}

/** Shannon entropy in bits per character. */
function entropyOf(text: string): number {
  const counts = new Map<string, number>();
  for (const character of text) counts.set(character, (counts.get(character) ?? 0) + 1);
  let entropy = 0;
  for (const count of counts.values()) {
    const share = count / text.length;
    entropy -= share * Math.log2(share);
  }
  return entropy;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** A value that the Runtime fills in from a saved key, such as ${API_KEY}. */
const PLACEHOLDER = /^\$\{[a-z_][a-z0-9_]*\}$/i;

/** The secret values in an address; one may stand more than once. */
export function urlSecrets(url: URL): string[] {
  const outsidePath = [url.username, url.password, url.hash.slice(1)]
    .filter((part) => part !== "")
    .map(decoded);
  const inQuery = [...url.searchParams]
    .filter(([name, value]) => value !== "" && isCredentialName(name, "query") && !PLACEHOLDER.test(value))
    .map(([, value]) => value);
  // An encoded slash separates segments for the server that decodes it, so it does here.
  const segments = url.pathname.split("/").flatMap((segment) => decoded(segment).split("/"));
  // Zapier's addresses carry their key right after a segment "s".
  const zapierKeys =
    url.hostname === ENDPOINTS.zapierMcpHost
      ? segments.filter((segment, index) => segment !== "" && segments[index - 1] === "s")
      : [];
  return [...outsidePath, ...inQuery, ...zapierKeys, ...segments.filter(isRandomLookingSegment)];
}

/** How an http or https address with secrets is shown; null for every other text, which can be shown whole. */
export function redactedConnectorUrl(text: string): string | null {
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  const isWeb = url.protocol === "http:" || url.protocol === "https:";
  return isWeb && urlSecrets(url).length > 0 ? `${url.origin}/…` : null;
}

/** Whether an address still has placeholders in braces, percent-encoded ones included. */
export const connectorAddressTemplate = (text: string): boolean => /[{}]|%7[bd]/i.test(text);

/** Whether the text is a complete https address without secrets. */
export const isPlainHttpsAddress = (text: string): boolean =>
  URL.canParse(text) &&
  new URL(text).protocol === "https:" &&
  !connectorAddressTemplate(text) &&
  redactedConnectorUrl(text) === null;

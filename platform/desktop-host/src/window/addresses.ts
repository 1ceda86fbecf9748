/**
 * Chromium knows no schemes of ours. A page of `mivo://app/` runs there at `https://app.mivo/`, a secure
 * origin whose requests are answered before they could reach a network; everybody else sees the real
 * address.
 */
export interface Addresses {
  /** The address under which Chromium knows one of ours. */
  toBrowser(url: string): string;
  fromBrowser(url: string): string;
}

export function createAddresses(schemes: ReadonlySet<string>): Addresses {
  return {
    toBrowser(url) {
      const [, scheme, host, rest] = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]*)(.*)$/is.exec(url) ?? [];
      return scheme && schemes.has(scheme) ? `https://${host}.${scheme}${rest}` : url;
    },
    fromBrowser(url) {
      const [, host, scheme, rest] =
        /^https:\/\/([^/?#:@]+)\.([a-z0-9+-]+)(?=[/?#]|$)(.*)$/is.exec(url) ?? [];
      return scheme && schemes.has(scheme) ? `${scheme}://${host}${rest}` : url;
    },
  };
}

/** Whether this is an address of the app's own page. */
export function isAppPageUrl(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol, host } = new URL(url);
  return protocol === "mivo:" && host === "app";
}

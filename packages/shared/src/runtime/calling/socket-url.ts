/** The Runtime's address without the path of its tools, with which a relay's address ends. */
export const runtimeBaseUrl = (runtimeUrl: string): string => runtimeUrl.replace(/\/mcp$/, "");

/** The address of the Runtime's event socket. */
export function runtimeSocketUrl(runtimeUrl: string): string {
  return `${runtimeBaseUrl(runtimeUrl).replace(/^http:/, "ws:")}/ws`;
}

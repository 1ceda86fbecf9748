/** The address of the Runtime's event socket. */
export function runtimeSocketUrl(runtimeUrl: string): string {
  return `${runtimeUrl.replace(/^http:/, "ws:")}/ws`;
}

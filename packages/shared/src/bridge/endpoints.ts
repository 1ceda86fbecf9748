/**
 * Addresses outside Mivo that the shared shapes check. Each build settles them by defining
 * `MIVO_ENDPOINTS`; what it leaves out points at this computer.
 */
declare const MIVO_ENDPOINTS: Partial<Endpoints> | undefined;

export interface Endpoints {
  /** The relay's MCP endpoint: an https address with the path /mcp. */
  readonly relayMcp: string;
  /** Host from which people download Mivo. */
  readonly downloadHost: string;
  /** Origin of the documentation site. */
  readonly docsSite: string;
  readonly cursorSignInHost: string;
  readonly antigravitySignInHost: string;
  /** Host of the TURN servers that carry phone calls, without a port. */
  readonly turnHost: string;
  readonly zapierMcpHost: string;
}

const ON_THIS_COMPUTER: Endpoints = {
  relayMcp: "https://127.0.0.1/mcp",
  downloadHost: "127.0.0.1",
  docsSite: "https://127.0.0.1",
  cursorSignInHost: "127.0.0.1",
  antigravitySignInHost: "127.0.0.1",
  turnHost: "127.0.0.1",
  zapierMcpHost: "127.0.0.1",
};

export const ENDPOINTS: Endpoints = {
  ...ON_THIS_COMPUTER,
  ...(typeof MIVO_ENDPOINTS === "undefined" ? undefined : MIVO_ENDPOINTS),
};

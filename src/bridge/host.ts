/**
 * What the bridge script asks of the desktop host inside the page's process. The script is a CommonJS
 * file that exports `exposeBridge(host: BridgeHost)`; it shares no global scope with the page's code.
 */
export interface BridgeHost {
  readonly isMainFrame: boolean;
  readonly platform: "darwin" | "win32" | "linux";
  /** Whether the system draws a title bar above the page, even if none was asked for. */
  readonly hasTitleBar: boolean;
  /** The page process's command line. */
  readonly argv: readonly string[];
  /**
   * Puts an object of functions and plain values on the page's global object, apart from this script's.
   * Values are copied; functions call across, and so do functions among their arguments and results.
   */
  expose(name: string, api: Readonly<Record<string, unknown>>): void;
  /** Without a payload the main process sees none. Fails with the message of what the handler threw. */
  invoke(channel: string, ...payload: [] | [unknown]): Promise<unknown>;
  on(channel: string, listener: ChannelListener): void;
  /** Removes what one call of `on` added. */
  off(channel: string, listener: ChannelListener): void;
  /** The path of a file that the person dropped on the page, or "" for a file that has none. */
  pathForFile(file: object): string;
}

export type ChannelListener = (event: unknown, body: unknown) => void;

/** What the bridge script asks of the desktop host inside the page's process. */
export interface BridgeHost {
  readonly isMainFrame: boolean;
  readonly platform: "darwin" | "win32" | "linux";
  /** The page process's command line. */
  readonly argv: readonly string[];
  /** Puts an object of functions and plain values on the page's global object, apart from this script's. */
  expose(name: string, api: Readonly<Record<string, unknown>>): void;
  /** Without a payload the main process sees none. */
  invoke(channel: string, ...payload: [] | [unknown]): Promise<unknown>;
  on(channel: string, listener: ChannelListener): void;
  off(channel: string, listener: ChannelListener): void;
  /** The path of a file that the person dropped on the page. */
  pathForFile(file: object): string;
}

export type ChannelListener = (event: unknown, body: unknown) => void;

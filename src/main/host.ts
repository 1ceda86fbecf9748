/**
 * What the main process asks of the desktop host that runs it. The main process never imports a host
 * library: it is started with one value of `DesktopHost`, and everything of the operating system's
 * windowing side goes through it.
 */
export interface DesktopHost {
  readonly app: HostApp;
  readonly windows: HostWindows;
  readonly channels: HostChannels;
  readonly scheme: HostScheme;
  readonly network: HostNetwork;
}

export type Unsubscribe = () => void;

export interface HostApp {
  /** Arguments as the process got them: executable, application folder, then the person's own. */
  readonly argv: readonly string[];
  readonly packaged: boolean;
  readonly appPath: string;
  readonly version: string;
  whenReady(): Promise<void>;
  quit(): void;
}

/** A frame of a page, as the host saw it when a request arrived. */
export interface HostFrame {
  readonly url: string;
  /** null for a top frame. */
  readonly parent: HostFrame | null;
}

export interface ChannelEvent {
  /** null when the frame was gone before the request could be served. */
  readonly senderFrame: HostFrame | null;
  readonly sender: HostPage;
}

/** Request and push channels between the main process and the pages. */
export interface HostChannels {
  /** Serves one request channel. A second handler for the same channel is an error. */
  handle(channel: string, handler: (event: ChannelEvent, payload: unknown) => unknown): void;
  removeHandler(channel: string): void;
}

/** The contents of a window: the page and its frames. */
export interface HostPage {
  readonly id: number;
  readonly mainFrame: HostFrame;
  load(url: string): Promise<void>;
  send(channel: string, body?: unknown): void;
}

export interface HostWindow {
  readonly id: number;
  readonly page: HostPage;
  show(): void;
  close(): void;
}

export interface WindowOptions {
  readonly title: string;
  readonly width: number;
  readonly height: number;
  /** File of the script that runs in the page's main frame before the page's own code. */
  readonly bridgeScript: string;
  /** Arguments that the bridge script can read. */
  readonly pageArguments: readonly string[];
}

export interface HostWindows {
  open(options: WindowOptions): HostWindow;
  all(): readonly HostWindow[];
}

export interface PrivilegedScheme {
  readonly scheme: string;
  readonly privileges: {
    readonly standard: boolean;
    readonly secure: boolean;
    readonly supportFetchAPI: boolean;
    readonly corsEnabled: boolean;
    readonly codeCache: boolean;
  };
}

export interface HostScheme {
  /** Only before the host is ready. */
  registerPrivileged(schemes: readonly PrivilegedScheme[]): void;
  handle(scheme: string, handler: (request: Request) => Promise<Response>): void;
}

export interface HostNetwork {
  /** Like the web's fetch, through the system's proxy; also reads `file:` addresses. */
  fetch(url: string, init?: RequestInit): Promise<Response>;
}

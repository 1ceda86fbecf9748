import type { Rectangle } from "../../../src/main/host";

/** What a person's command line or a test can ask of a running host, and what it answers. */
export interface ControlCommands {
  /** Everything native that the application has put up. */
  state: { readonly params: undefined; readonly result: HostState };
  /** Sends a channel request as if the frame with this address had sent it. */
  "request-as": {
    readonly params: { readonly frame: string; readonly channel: string; readonly payload?: unknown };
    readonly result: unknown;
  };
  /** A PNG of the first window's page, in base64. */
  screenshot: { readonly params: undefined; readonly result: string };
  quit: { readonly params: undefined; readonly result: null };
}

export type ControlCommand = keyof ControlCommands;

export interface HostState {
  /** Address of the browser's developer tools, or null when they are off. */
  readonly devtools: string | null;
  readonly windows: readonly WindowState[];
  readonly badge: number;
}

export interface WindowState {
  readonly id: number;
  readonly title: string;
  readonly bounds: Rectangle;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  /** The addresses of its frames, the top frame's first. */
  readonly frames: readonly string[];
}

export interface ControlRequest {
  readonly id: number;
  readonly command: ControlCommand;
  readonly params?: unknown;
}

export type ControlReply =
  | { readonly id: number; readonly ok: true; readonly result: unknown }
  | { readonly id: number; readonly ok: false; readonly error: string };

import type { MessageOptions, OpenOptions, Rectangle } from "../../../../src/main/host";

/**
 * What a person's command line or a test can ask of a running host, and what it answers. Every command but
 * "state", "request-as" and "screenshot" does what a person would do with the mouse.
 */
export interface ControlCommands {
  /** Everything that the application has put up, and everything that it did outside its window. */
  state(): HostState;
  /** Sends a channel request as if the frame with this address had sent it. */
  "request-as"(params: { frame: string; channel: string; payload?: unknown }): unknown;
  /** A PNG of the first window's page, in base64. */
  screenshot(): string;
  window(params: { do: WindowDeed }): void;
  /** Presses an item of the application menu, named by the labels that lead to it. */
  "press-menu"(params: { path: readonly string[] }): void;
  /** Clicks the tray icon, or an item of its menu. */
  "press-tray"(params?: { path?: readonly string[] }): void;
  /** Without an id the oldest one that is shown. */
  "click-notification"(params?: { id?: number }): void;
  "close-notification"(params?: { id?: number }): void;
  /** Presses a button of a message, by its place or its label. */
  "answer-message"(params: { id?: number; button: number | string }): void;
  /** Chooses paths in an open dialog; none cancels it. */
  "answer-open"(params: { id?: number; paths: readonly string[] }): void;
  /** Drops files or folders on the page. */
  drop(params: { paths: readonly string[]; x: number; y: number }): void;
  "write-clipboard"(params: { text: string }): void;
  /** The person opens the application again, or a link of one of its schemes. */
  activate(): void;
  "open-url"(params: { url: string }): void;
  power(params: { event: "suspend" | "resume" }): void;
  presence(params: { presence: "active" | "idle" | "locked" }): void;
  online(params: { online: boolean }): void;
  quit(): void;
}

export type ControlCommand = keyof ControlCommands;

export type WindowDeed =
  | "close"
  | "minimize"
  | "restore"
  | "maximize"
  | "unmaximize"
  | "enter-full-screen"
  | "leave-full-screen"
  | "focus"
  | "blur";

export interface HostState extends DeskState {
  /** Address of the browser's developer tools, or null when they are off. */
  readonly devtools: string | null;
}

export interface DeskState {
  readonly windows: readonly WindowState[];
  readonly menu: readonly MenuEntry[];
  readonly trays: readonly { readonly toolTip: string; readonly menu: readonly MenuEntry[] }[];
  readonly notifications: readonly { readonly id: number; readonly title: string; readonly body: string }[];
  readonly dialogs: readonly DialogState[];
  /** What was handed to other programs: addresses, files, folders. */
  readonly opened: readonly { readonly as: "address" | "path" | "folder"; readonly target: string }[];
  readonly clipboard: string;
  readonly badge: number;
  readonly openAtLogin: boolean;
  /** Schemes whose links open the application. */
  readonly protocolClients: readonly string[];
}

export type DialogState =
  | ({ readonly id: number; readonly kind: "message" } & Omit<MessageOptions, "signal">)
  | ({ readonly id: number; readonly kind: "open" } & OpenOptions);

export interface MenuEntry {
  readonly label: string;
  readonly accelerator?: string;
  readonly items?: readonly MenuEntry[];
}

export interface WindowState {
  readonly title: string;
  readonly bounds: Rectangle;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  /** Description of the small picture over the taskbar icon. */
  readonly overlay: string | null;
  /** The addresses of its frames, the top frame's first. */
  readonly frames: readonly string[];
}

/** "watch" is answered with the state, and with the new one after every change. */
export interface ControlRequest {
  readonly id: number;
  readonly command: ControlCommand | "watch";
  readonly params?: unknown;
}

export type ControlReply =
  | { readonly id: number; readonly ok: true; readonly result: unknown }
  | { readonly id: number; readonly ok: false; readonly error: string };

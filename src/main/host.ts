import type { Readable } from "node:stream";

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
  readonly permissions: HostPermissions;
  readonly network: HostNetwork;
  readonly menus: HostMenus;
  readonly trays: HostTrays;
  readonly notifications: HostNotifications;
  readonly dialogs: HostDialogs;
  readonly images: HostImages;
  readonly shell: HostShell;
  readonly clipboard: HostClipboard;
  readonly screens: HostScreens;
  readonly power: HostPower;
  readonly preferences: HostPreferences;
  readonly safeStorage: HostSafeStorage;
  readonly crashReporter: HostCrashReporter;
  readonly updater: HostUpdater;
  readonly processes: HostProcesses;
}

export type Unsubscribe = () => void;

/** Events of one thing: each listener gets the arguments that the map names. */
export interface HostEvents<Events extends { [Name in keyof Events]: unknown[] }> {
  on<Name extends keyof Events>(event: Name, listener: (...args: Events[Name]) => void): Unsubscribe;
}

export interface PreventableEvent {
  preventDefault(): void;
}

// --- Application

export interface HostApp extends HostEvents<AppEvents> {
  /** Arguments as the process got them: executable, application folder, then the person's own. */
  readonly argv: readonly string[];
  /** Whether the application runs from an installed package. */
  readonly packaged: boolean;
  readonly appPath: string;
  /** Folder of the files that a package installs beside the application. */
  readonly resourcesPath: string;
  /** The program that starts the application. */
  readonly execPath: string;
  readonly version: string;
  /** Windows can open and native things can show only from here on. */
  whenReady(): Promise<void>;
  /** Closes every window and ends the process, unless a listener prevents it. */
  quit(): void;
  /** After a quit that a listener prevented for good: no relaunch follows it, and whoever starts the application finds it. */
  stay(): void;
  /** Ends the process at once; no window and no quit listener is asked. */
  exit(code?: number): void;
  /** Starts the application again once this process has ended; the arguments are `argv` without its first. */
  relaunch(args: readonly string[]): void;
  /** False when another instance runs on the same user-data folder: it gets a "second-instance". */
  requestSingleInstanceLock(): boolean;
  path(folder: AppFolder): string;
  /** Only before the host is ready. */
  setUserDataPath(path: string): void;
  /** Nothing is to be seen before a window is shown; only before the host is ready. */
  startOutOfSight(): void;
  /** Windows only: the identity under which the taskbar groups the application. */
  setUserModelId(id: string): void;
  /** The person's languages, the most preferred first ("en-GB"). */
  preferredLanguages(): readonly string[];
  /** Two capital letters, or "" when the system tells none. */
  countryCode(): string;
  /** Makes the application the one that opens links of a scheme; false when the system refuses. */
  registerProtocolClient(scheme: string): boolean;
  /** Name of the application that opens links of a scheme, or "". */
  protocolClientName(scheme: string): string;
  loginItem(): LoginItem;
  setLoginItem(item: { readonly openAtLogin: boolean; readonly args?: readonly string[] }): void;
  /** The count on the dock or launcher icon; 0 clears it. */
  setBadgeCount(count: number): void;
  processMetrics(): readonly ProcessMetric[];
  readonly commandLine: HostCommandLine;
}

export interface AppEvents {
  /** Quitting was asked; no window has closed yet. */
  "before-quit": [event: PreventableEvent];
  /** Every window has closed and the process is about to end. */
  "will-quit": [event: PreventableEvent];
  quit: [exitCode: number];
  /** Without a listener the application quits. */
  "window-all-closed": [];
  /** The person opened the application again (dock icon, launcher). */
  activate: [];
  /** Another start was turned away by the single-instance lock. */
  "second-instance": [argv: readonly string[], workingFolder: string];
  /** macOS hands over a link of the application's scheme; preventing marks it as handled. */
  "open-url": [event: PreventableEvent, url: string];
  "page-created": [page: HostPage];
}

export type AppFolder = "userData" | "appData" | "documents" | "home";

export interface LoginItem {
  readonly openAtLogin: boolean;
  /** Whether this run was started by the system at login. */
  readonly openedAtLogin: boolean;
}

export interface ProcessMetric {
  readonly pid: number;
  readonly type: "main" | "page" | "graphics" | "utility" | "other";
  /** Share of one processor since the last reading, in per cent. */
  readonly cpuPercent: number;
  readonly memoryKb: number;
}

/** Switches of the page engine; only before the host is ready. */
export interface HostCommandLine {
  hasSwitch(name: string): boolean;
  appendSwitch(name: string, value?: string): void;
}

// --- Windows and their pages

export interface HostWindows {
  /** The window stays hidden until `show`. */
  open(options: WindowOptions): HostWindow;
  all(): readonly HostWindow[];
  focused(): HostWindow | null;
}

/**
 * Every page runs sandboxed, without host internals, and apart from its bridge script; there is no
 * option that would change that.
 */
export interface WindowOptions {
  readonly title: string;
  readonly width?: number;
  readonly height?: number;
  readonly minWidth?: number;
  /** Colour before the page has painted, "#rrggbb". */
  readonly backgroundColor?: string;
  /** File of the window's icon. */
  readonly icon?: string;
  /** "hidden-title" keeps the system's window buttons over the page; "none" leaves all to the page. */
  readonly frame?: "system" | "hidden-title" | "none";
  /** Place of the window buttons of a "hidden-title" frame. */
  readonly buttonPosition?: Point;
  /** File of the script that runs in the page's main frame before the page's own code. */
  readonly bridgeScript: string;
  /** Arguments that the bridge script can read. */
  readonly pageArguments: readonly string[];
}

export interface HostWindow extends HostEvents<WindowEvents> {
  readonly id: number;
  readonly page: HostPage;
  show(): void;
  hide(): void;
  focus(): void;
  /** Asks the window to close; a "close" listener may prevent it. */
  close(): void;
  minimize(): void;
  /** Back from minimised. */
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  setFullScreen(fullScreen: boolean): void;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  /** The same, asked anew: not every system tells at once when another program takes the focus. */
  checkFocus(): Promise<boolean>;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isMaximizable(): boolean;
  isFullScreen(): boolean;
  bounds(): Rectangle;
  /** The bounds that the window has when it is neither maximised, minimised nor full screen. */
  normalBounds(): Rectangle;
  setBounds(bounds: Rectangle): void;
  setTitle(title: string): void;
  /** Windows only: a small picture over the taskbar icon; null removes it. */
  setOverlayIcon(image: HostImage | null, description: string): void;
  /** macOS only. */
  setButtonPosition(position: Point): void;
}

export interface WindowEvents {
  /** The page has painted for the first time. */
  "ready-to-show": [];
  show: [];
  hide: [];
  focus: [];
  blur: [];
  minimize: [];
  restore: [];
  maximize: [];
  unmaximize: [];
  "enter-full-screen": [];
  "leave-full-screen": [];
  /** After the person or the program changed the size. */
  resized: [];
  moved: [];
  close: [event: PreventableEvent];
  closed: [];
  /** The page's document title changed; preventing keeps the window's own title. */
  "page-title-updated": [event: PreventableEvent, title: string];
  /** Windows and Linux: a key or mouse button such as "browser-backward". */
  "app-command": [command: string];
  /** macOS: a swipe with three fingers. */
  swipe: [direction: "up" | "right" | "down" | "left"];
}

/** The contents of a window: the page and its frames. */
export interface HostPage extends HostEvents<PageEvents> {
  readonly id: number;
  readonly mainFrame: HostFrame;
  /** Completes when the page has loaded or was left before that; fails when it cannot be loaded. */
  load(url: string): Promise<void>;
  reload(): void;
  /** Pushes to the main frame; messages arrive in the order of the calls. */
  send(channel: string, body?: unknown): void;
  isDestroyed(): boolean;
  setZoomFactor(factor: number): void;
  canGoBack(): boolean;
  goBack(): void;
  /** There is no way back to what was there before the document that comes next. */
  forgetHistory(): void;
  /** A picture of what the page shows. */
  capture(): Promise<HostImage>;
  /** Whether the person has given the page the file or folder of that path: no script can drop one. */
  hasBeenGiven(path: string): boolean;
}

export interface PageEvents {
  "did-finish-load": [];
  /** A frame is about to show another document; preventing cancels it. */
  "will-frame-navigate": [event: FrameNavigation];
  /** A server answered a navigation with another address; preventing cancels it. */
  "will-redirect": [event: FrameNavigation];
  "did-start-navigation": [navigation: StartedNavigation];
  /** The page asked for a new window. The host never opens one. */
  "window-open": [request: { readonly url: string; readonly initiator: PageFrame | null }];
  "console-message": [message: ConsoleMessage];
  /** Pinch, or wheel with the modifier key. */
  "zoom-gesture": [direction: "in" | "out"];
  /** The page's process ended without being asked to. */
  "process-gone": [reason: "crashed" | "killed" | "out-of-memory"];
  destroyed: [];
}

/** A frame of a page, as the host saw it when a request arrived. */
export interface HostFrame {
  readonly url: string;
  /** null for a top frame. */
  readonly parent: HostFrame | null;
}

/** A frame of a page, as the host saw it when a navigation was asked for. */
export interface PageFrame extends HostFrame {
  /** The same for as long as the frame exists, whatever it shows. */
  readonly id: string;
  /** The name that the embedding page gave it. */
  readonly name: string;
  readonly parent: PageFrame | null;
}

export interface FrameNavigation extends PreventableEvent {
  readonly url: string;
  readonly isMainFrame: boolean;
  /** The frame that would show the address; null when it is gone. */
  readonly frame: PageFrame | null;
  /** The frame whose code or link asked for it; null when the person or the program did. */
  readonly initiator: PageFrame | null;
}

export interface StartedNavigation {
  readonly url: string;
  readonly isMainFrame: boolean;
  /** The document stays: only its fragment or history entry changes. */
  readonly isSameDocument: boolean;
}

export interface ConsoleMessage {
  readonly level: "debug" | "info" | "warning" | "error";
  readonly message: string;
}

// --- Channels, scheme, permissions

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

/** What pages may use of the computer. Without a handler everything is denied. */
export interface HostPermissions {
  /** Decides when a page asks for a permission. */
  setRequestHandler(handler: (request: PermissionRequest) => boolean): void;
  /** Decides when a page, or the engine for it, looks up whether it has a permission. */
  setCheckHandler(handler: (check: PermissionCheck) => boolean): void;
}

export type MediaType = "audio" | "video";

export interface PermissionRequest {
  /** Such as "media", "clipboard-sanitized-write", "notifications", "geolocation". */
  readonly permission: string;
  readonly requestingUrl: string;
  readonly isMainFrame: boolean;
  /** What "media" asks for; otherwise empty. */
  readonly mediaTypes: readonly MediaType[];
}

export interface PermissionCheck {
  readonly permission: string;
  readonly requestingOrigin: string;
  readonly requestingUrl: string;
  readonly isMainFrame: boolean;
  readonly mediaType: MediaType | null;
}

// --- Network

export interface HostNetwork {
  /** Like the web's fetch, through the system's proxy; also reads `file:` addresses. */
  fetch(url: string, init?: RequestInit): Promise<Response>;
  /** A GET request without cookies or credentials that follows no redirect by itself. */
  request(url: string): HostRequest;
  isOnline(): boolean;
  /** The system's proxies for an address in the form of an auto-configuration result ("DIRECT"). */
  resolveProxy(url: string): Promise<string>;
}

export interface HostRequest extends HostEvents<RequestEvents> {
  setHeader(name: string, value: string): void;
  send(): void;
  /** Inside or after a "redirect" event: go on to the address that it told. */
  followRedirect(): void;
  abort(): void;
}

export interface RequestEvents {
  /** The request waits until `followRedirect` or `abort`. */
  redirect: [status: number, url: string];
  response: [response: HostResponse];
  error: [error: Error];
  close: [];
}

/** The body is the stream itself, so that a slow reader slows the download. */
export interface HostResponse extends Readable {
  readonly statusCode: number;
  readonly headers: Readonly<Record<string, string | readonly string[] | undefined>>;
}

// --- Menus, tray, notifications, dialogs

export type MenuItem =
  | { readonly type: "separator" }
  | {
      readonly type: "command";
      readonly label: string;
      /** Such as "CommandOrControl+Shift+B". */
      readonly accelerator?: string;
      /** An invisible item still answers its accelerator. */
      readonly visible?: boolean;
      readonly enabled?: boolean;
      readonly click: () => void;
    }
  /** What the system itself does for every application. */
  | { readonly type: "role"; readonly role: MenuRole; readonly label: string; readonly accelerator?: string }
  | { readonly type: "submenu"; readonly label: string; readonly items: readonly MenuItem[] };

export type MenuRole =
  | "hide"
  | "hide-others"
  | "unhide"
  | "quit"
  | "close"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "select-all"
  | "reload"
  | "toggle-full-screen"
  | "minimize"
  | "zoom"
  | "front";

export interface HostMenus {
  /** The menu bar on macOS; elsewhere its accelerators work although a window without frame shows no bar. */
  setApplicationMenu(items: readonly MenuItem[]): void;
}

export interface HostTrays {
  create(image: HostImage): HostTray;
}

export interface HostTray extends HostEvents<{ click: [] }> {
  setToolTip(text: string): void;
  setMenu(items: readonly MenuItem[]): void;
  destroy(): void;
}

export interface HostNotifications {
  isSupported(): boolean;
  create(options: { readonly title: string; readonly body: string }): HostNotification;
}

export interface HostNotification extends HostEvents<{ click: []; close: [] }> {
  show(): void;
  close(): void;
}

/** A dialog belongs to its window, or to none. */
export interface HostDialogs {
  showMessage(window: HostWindow | null, options: MessageOptions): Promise<{ readonly button: number }>;
  showOpen(window: HostWindow | null, options: OpenOptions): Promise<OpenResult>;
}

export interface MessageOptions {
  readonly type: "none" | "info" | "warning" | "error" | "question";
  readonly title?: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** Index of the button that Return presses. */
  readonly defaultButton?: number;
  /** Index of the button that counts when the dialog is closed without a choice, also by the signal. */
  readonly cancelButton?: number;
  /** Windows: show the buttons as buttons, never as links. */
  readonly noLinks?: boolean;
  /** Closes the dialog. */
  readonly signal?: AbortSignal;
}

export interface OpenOptions {
  readonly title?: string;
  readonly defaultPath?: string;
  readonly properties: readonly ("openFile" | "openDirectory" | "multiSelections" | "createDirectory")[];
}

export interface OpenResult {
  readonly cancelled: boolean;
  readonly paths: readonly string[];
}

// --- Pictures

export interface HostImages {
  empty(): HostImage;
  /** An empty image when the file is missing or no picture. */
  fromFile(path: string): HostImage;
  /** Rows from the top, 4 bytes a pixel: blue, green, red, alpha. */
  fromBitmap(pixels: Uint8Array, size: Size): HostImage;
  /** One picture with a version for each scale of the screen. */
  fromScales(images: readonly { readonly scale: number; readonly image: HostImage }[]): HostImage;
}

export interface HostImage {
  isEmpty(): boolean;
  size(): Size;
  resize(size: Size): HostImage;
  /** Quality from 0 to 100. */
  toJpeg(quality: number): Promise<Uint8Array>;
  toPng(): Promise<Uint8Array>;
}

// --- The system around the application

export interface HostShell {
  /** Opens an address with the program that the system has for it. `onRefused` hears later if it has none, or that fails. */
  openExternal(url: string, onRefused?: () => void): Promise<void>;
  /** Opens a file or folder with its program; gives "" or the system's error text. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;
  /** Windows only: writes a shortcut, replacing an existing one; false when the system refuses. */
  writeShortcut(path: string, shortcut: Shortcut): boolean;
}

export interface Shortcut {
  readonly target: string;
  readonly args: string;
  readonly description: string;
  readonly icon: string;
  readonly iconIndex: number;
  readonly userModelId: string;
}

export interface HostClipboard {
  /** null where no program on this computer can read it. */
  readText(): string | null;
  writeText(text: string): void;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Rectangle extends Point, Size {}

export interface Display {
  readonly id: number;
  readonly bounds: Rectangle;
  /** The bounds without the system's bars. */
  readonly workArea: Rectangle;
  readonly scaleFactor: number;
}

/** Only once the host is ready. */
export interface HostScreens {
  all(): readonly Display[];
  primary(): Display;
  /** The display that shows most of a rectangle. */
  matching(bounds: Rectangle): Display;
}

export interface HostPower
  extends HostEvents<{ suspend: []; resume: []; "lock-screen": []; "unlock-screen": [] }> {
  /** "idle" once the person has touched nothing for that many seconds. */
  idleState(thresholdSeconds: number): "active" | "idle" | "locked" | "unknown";
}

export interface HostPreferences {
  prefersDarkColors(): boolean;
  mediaAccess(media: "microphone" | "camera" | "screen"): MediaAccess;
  /** macOS only: shows the system's prompt when the person has not decided yet. */
  askForMediaAccess(media: "microphone" | "camera"): Promise<boolean>;
  /** macOS only. */
  isTrustedForAccessibility(prompt: boolean): boolean;
  /** macOS only: values for user defaults that nobody has set. */
  registerDefaults(defaults: Readonly<Record<string, string | number | boolean>>): void;
  /** macOS only. */
  booleanDefault(key: string): boolean;
  /** macOS only: a notification that the system sends to every application. */
  onSystemNotification(name: string, listener: () => void): Unsubscribe;
}

export type MediaAccess = "not-determined" | "granted" | "denied" | "restricted" | "unknown";

/** Encrypts with a key that the system keeps for this person and this application. */
export interface HostSafeStorage {
  /** Only once the host is ready. */
  isAvailable(): boolean;
  /** Where the key lives; "basic_text" protects nothing. */
  backend(): SafeStorageBackend;
  encrypt(text: string): Promise<Uint8Array>;
  /** Null where the system has not kept the key until now, or does not give it out. */
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

export type SafeStorageBackend =
  "keychain" | "data_protection" | "secret_service" | "kwallet" | "key_file" | "basic_text";

/** Catches crashes of the host's own processes. */
export interface HostCrashReporter {
  start(options: {
    readonly submitUrl: string;
    readonly upload: boolean;
    readonly parameters: Readonly<Record<string, string>>;
  }): void;
  setUpload(upload: boolean): void;
  addParameter(name: string, value: string): void;
  removeParameter(name: string): void;
}

/** Fetches and installs newer versions from a plain folder of files on a web server. */
export interface HostUpdater extends HostEvents<UpdaterEvents> {
  /** Keeps what the settings do not name. */
  configure(settings: UpdaterSettings): void;
  check(): Promise<void>;
  /** The downloaded files, the installer first. Each has been checked against the feed's digest. */
  download(): Promise<readonly DownloadedFile[]>;
  quitAndInstall(): void;
}

export interface DownloadedFile {
  readonly path: string;
  /** The digest that the feed names, in base64: who runs the file later checks it again. */
  readonly sha512: string;
}

export interface UpdaterSettings {
  readonly feedUrl?: string;
  readonly channel?: string;
  readonly allowDowngrade?: boolean;
  readonly autoDownload?: boolean;
  readonly installOnQuit?: boolean;
  readonly differentialDownload?: boolean;
  readonly runAfterInstall?: boolean;
}

/** What a call runs into, it fails with: an error with a `code` or the server's `statusCode`. */
export interface UpdaterEvents {
  "update-available": [version: string];
  "update-not-available": [];
  error: [error: Error];
}

/** Helper programs of the application that run apart from it. */
export interface HostProcesses {
  /** Starts a script of ours in a process of its own, without standard streams. */
  startUtility(script: string, options: UtilityOptions): UtilityProcess;
}

export interface UtilityOptions {
  /** The name that the system's process list shows. */
  readonly serviceName: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

export interface UtilityProcess extends HostEvents<UtilityEvents> {
  postMessage(message: unknown): void;
  kill(): void;
}

export interface UtilityEvents {
  message: [message: unknown];
  exit: [code: number | null, signal: string | null];
}

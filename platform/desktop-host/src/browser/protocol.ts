/** The part of Chromium's DevTools protocol that the host speaks: nothing else is ever asked of it. */

interface FrameInfo {
  readonly id: string;
  readonly parentId?: string;
  readonly name?: string;
  readonly url: string;
  readonly urlFragment?: string;
}

export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
  readonly openerId?: string;
}

export interface ScreenInfo {
  readonly id: string;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
  readonly devicePixelRatio: number;
  readonly isPrimary: boolean;
}

export interface WindowBounds {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}

export interface HeaderEntry {
  readonly name: string;
  readonly value: string;
}

export interface PausedRequest {
  readonly requestId: string;
  readonly request: {
    readonly url: string;
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
    readonly postDataEntries?: readonly { readonly bytes?: string }[];
  };
  readonly frameId: string;
  readonly resourceType: string;
  /** Set when a server's redirect led to this request. */
  readonly redirectedRequestId?: string;
}

interface ExceptionDetails {
  readonly text: string;
  readonly exception?: RemoteValue;
}

interface RemoteValue {
  readonly type: string;
  readonly objectId?: string;
  readonly value?: unknown;
  readonly description?: string;
}

export interface Commands {
  "Browser.close"(): void;
  "Browser.getWindowForTarget"(params: { targetId: string }): {
    readonly windowId: number;
    readonly bounds: WindowBounds;
  };
  "Browser.setPermission"(params: {
    permission: { name: string };
    setting: "granted" | "denied";
    origin: string;
  }): void;
  "Browser.setWindowBounds"(params: { windowId: number; bounds: WindowBounds }): void;
  /** Attributes come as one list: a name, its value, the next name ... */
  "DOM.describeNode"(params: { backendNodeId: number }): {
    readonly node: { readonly attributes?: readonly string[] };
  };
  "DOM.getFrameOwner"(params: { frameId: string }): { readonly backendNodeId: number };
  "DOM.getFileInfo"(params: { objectId: string }): { readonly path: string };
  "Emulation.getScreenInfos"(): { readonly screenInfos: readonly ScreenInfo[] };
  "Extensions.loadUnpacked"(params: { path: string }): void;
  "Fetch.continueRequest"(params: { requestId: string }): void;
  "Fetch.enable"(params: { patterns: readonly { urlPattern: string; resourceType?: string }[] }): void;
  "Fetch.failRequest"(params: { requestId: string; errorReason: "Aborted" | "Failed" }): void;
  "Fetch.fulfillRequest"(params: {
    requestId: string;
    responseCode: number;
    responsePhrase?: string;
    responseHeaders: readonly HeaderEntry[];
    body: string;
  }): void;
  "Input.dispatchDragEvent"(params: {
    type: "dragEnter" | "dragOver" | "drop";
    x: number;
    y: number;
    data: { items: readonly never[]; files: readonly string[]; dragOperationsMask: number };
  }): void;
  /** With a command of the page's editor that the key stands for. */
  "Input.dispatchKeyEvent"(params: { type: "rawKeyDown" | "keyUp"; commands?: readonly string[] }): void;
  "Page.addScriptToEvaluateOnNewDocument"(params: { source: string; worldName?: string }): void;
  "Page.bringToFront"(): void;
  "Page.captureScreenshot"(params: { format: "png" }): { readonly data: string };
  "Page.enable"(): void;
  "Page.handleJavaScriptDialog"(params: { accept: boolean }): void;
  "Page.getNavigationHistory"(): {
    readonly currentIndex: number;
    readonly entries: readonly { readonly id: number; readonly url: string }[];
  };
  "Page.navigate"(params: { url: string }): { readonly loaderId?: string; readonly errorText?: string };
  "Page.navigateToHistoryEntry"(params: { entryId: number }): void;
  "Page.reload"(): void;
  /** Forgets every entry but the one that shows. */
  "Page.resetNavigationHistory"(): void;
  "Page.setLifecycleEventsEnabled"(params: { enabled: boolean }): void;
  "Runtime.addBinding"(params: { name: string; executionContextName?: string }): void;
  "Runtime.callFunctionOn"(params: {
    uniqueContextId: string;
    functionDeclaration: string;
    arguments: readonly { value: unknown }[];
    silent: boolean;
  }): void;
  "Runtime.enable"(): void;
  "Runtime.evaluate"(params: {
    expression: string;
    uniqueContextId?: string;
    awaitPromise?: boolean;
    returnByValue?: boolean;
    userGesture?: boolean;
  }): { readonly result: RemoteValue; readonly exceptionDetails?: ExceptionDetails };
  "Runtime.runIfWaitingForDebugger"(): void;
  "Target.closeTarget"(params: { targetId: string }): void;
  "Target.setAutoAttach"(params: {
    autoAttach: true;
    waitForDebuggerOnStart: boolean;
    flatten: true;
    filter: readonly { type: string }[];
  }): void;
}

export interface Events {
  "Fetch.requestPaused": PausedRequest;
  "Inspector.targetCrashed": Record<string, never>;
  "Page.frameAttached": { readonly frameId: string; readonly parentFrameId: string };
  "Page.frameDetached": { readonly frameId: string; readonly reason: "remove" | "swap" };
  "Page.frameNavigated": { readonly frame: FrameInfo };
  "Page.frameRequestedNavigation": {
    readonly frameId: string;
    readonly url: string;
    readonly disposition: "currentTab" | "newTab" | "newWindow" | "download";
  };
  "Page.javascriptDialogOpening": { readonly type: "alert" | "confirm" | "prompt" | "beforeunload" };
  "Page.lifecycleEvent": { readonly frameId: string; readonly loaderId: string; readonly name: string };
  "Page.navigatedWithinDocument": { readonly frameId: string; readonly url: string };
  "Page.windowOpen": { readonly url: string };
  "Runtime.bindingCalled": {
    readonly name: string;
    readonly payload: string;
    readonly executionContextId: number;
  };
  "Runtime.consoleAPICalled": { readonly type: string; readonly args: readonly RemoteValue[] };
  "Runtime.exceptionThrown": { readonly exceptionDetails: ExceptionDetails };
  "Runtime.executionContextCreated": {
    readonly context: {
      readonly id: number;
      readonly uniqueId: string;
      readonly name: string;
      readonly auxData: { readonly frameId: string; readonly isDefault: boolean };
    };
  };
  "Runtime.executionContextDestroyed": { readonly executionContextId: number };
  "Runtime.executionContextsCleared": Record<string, never>;
  "Target.attachedToTarget": {
    readonly sessionId: string;
    readonly targetInfo: TargetInfo;
    readonly waitingForDebugger: boolean;
  };
  "Target.detachedFromTarget": { readonly sessionId: string; readonly targetId?: string };
}

/*
 * Connects a program that works the desktop with the Runtime, the pages and the person at the
 * screen. Starting builds one host object, then an endpoint and a broker; what reaches the broker
 * goes through the host's request, which updates the use sign, and on to the driver. The driver
 * calls back into the host to load its module, explain itself or ask whether a browser may be
 * used, and those dialogs open over a visible window. The locale, the prompt controller and the
 * bound Runtime are shared by these closures. At the end the Runtime stops first, then the broker,
 * the driver and the endpoint.
 */
import { createRequire } from "node:module";
import { join } from "node:path";
import { computerUsePushes, computerUseRequests } from "@mivo/shared/bridge/requests/computer-use";
import { LOCALES, type Locale } from "@mivo/shared/i18n/locales";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { pushTo, registerChannel } from "../app/request-channel";
import type { DesktopHost, HostWindow, MessageOptions } from "../host";
import { reportMainError } from "../process/errors";
import type { StopSequence } from "../runtime/metadata-broker";
import { allocatePrivateEndpoint, type PrivateEndpoint } from "../runtime/private-endpoint";
import { type CuaBroker, startCuaBroker } from "./broker";
import { askBrowserAccess, describeBrowser, identifyBrowser } from "./browser-access";
import { createComputerUseControl } from "./control";
import {
  type Authorize,
  createComputerUseDriver,
  type EmbeddedDriver,
  type MacComputerPermissions,
} from "./driver";
import { createExplanation } from "./explanation";
import { type FocusedElement, focusedElementReader } from "./focused-element";
import { loadNativeInterface } from "./native-interface";
import { loadMacPermissions, registerMacPermissionsIpc } from "./permissions";
import { askRestart, restartApp } from "./restart-prompt";
import { typeSecretIntoFocus } from "./secure-typing";
import { computerUseTexts } from "./texts";
import { createUseSign } from "./use-sign";

/** The driver's module, which comes beside the application. */
interface DriverModule {
  createEmbeddedDriver(
    driverPath: string,
    socket: string,
    hostBundleId: string,
    onExit: (error: Error) => void,
    authorize: Authorize,
    askRestart: () => Promise<boolean>,
    unsupportedText: () => string,
  ): EmbeddedDriver;
  /**
   * A module may lack this: loadModule lets it pass, and the error comes when macPermissions needs
   * it.
   */
  currentPermissions?(): Promise<MacComputerPermissions>;
}

interface HostOptions {
  readonly host: DesktopHost;
  readonly platform: NodeJS.Platform;
  /** Without it there is no computer use. */
  readonly driverPath: string | undefined;
  /** Where the driver's module and the other companions lie. */
  readonly resourceFolder: string;
  readonly hostBundleId: string;
}

const DONE = { ok: true } as const;

type ComputerUseHost = ReturnType<typeof createComputerUseHost>;

/** Holds the driver, and asks the person what has to be asked about it. */
export function createComputerUseHost(options: HostOptions) {
  const { host, platform, driverPath, resourceFolder, hostBundleId } = options;
  const { app, channels, dialogs, notifications, windows } = host;
  const enabled = driverPath !== undefined;
  // Just the first preferred language counts, and it must equal a known locale exactly: a tag such
  // as "de-AT" does not match a plain "de" and leads to "en". A page's prepare request replaces
  // the choice later.
  const [firstLanguage] = enabled ? app.preferredLanguages() : [];
  let locale: Locale = LOCALES.find((known) => known === firstLanguage) ?? "en";
  let prompts = new AbortController();
  let runtime: RuntimeCaller | undefined;

  const text = computerUseTexts(() => locale);
  const control = createComputerUseControl();
  const window = (): HostWindow | undefined => windows.all().find((each) => each.isVisible());
  const notify = () => {
    for (const { page } of windows.all()) pushTo(page, computerUsePushes.onComputerUseNotice, undefined);
  };
  const restart = () => restartApp(app);
  // Gives the index of the chosen button. The first button is the default, so callers put the
  // agreeing answer at 0.
  const show = async (over: HostWindow, message: Omit<MessageOptions, "defaultButton" | "noLinks">) =>
    (await dialogs.showMessage(over, { ...message, defaultButton: 0, noLinks: true })).button;

  async function retry(): Promise<void> {
    if (await control.retry()) notify();
  }

  const isMac = platform === "darwin";
  const explanation = createExplanation({
    window,
    show: (over) =>
      show(over, {
        type: "info",
        message: text(isMac ? "chat.computerUse.title" : "chat.computerUse.desktopTitle"),
        detail: text(isMac ? "chat.computerUse.body" : "chat.computerUse.desktopBody"),
        buttons: [text("chat.computerUse.continue")],
        cancelButton: 0,
      }),
    // Unlike retry above, this tells the pages whatever control.retry answers, because the
    // acknowledgement has already gone through by then.
    async continued() {
      if (!(await control.acknowledge())) return;
      await control.retry();
      notify();
    },
  });

  function loadModule(): DriverModule {
    const path = join(resourceFolder, "cua-sdk/index.cjs");
    // The path is known only at run time, so the module is required from disk. Node keeps it after
    // the first load, so load and macPermissions get the same module.
    const module = createRequire(import.meta.url)(path) as DriverModule;
    const { createEmbeddedDriver, currentPermissions } = module;
    // An absent currentPermissions has the type "undefined" and passes; anything else that is not
    // a function, null included, is refused.
    const isWhole = ["function", "undefined"].includes(typeof currentPermissions);
    if (typeof createEmbeddedDriver !== "function" || !isWhole)
      throw new Error("The computer-use module lacks what is needed");
    return module;
  }

  // Refuses without a question when no browser is recognised in the request. Otherwise the
  // question is handed to control as a function, so a dialog opens only if control calls it.
  const authorize: Authorize = async (request, apps) => {
    const browser = identifyBrowser(platform, request, apps);
    if (!browser) return false;
    const { expiresUnixMs } = request;
    // The name goes in through a function because replaceAll gives "$" a meaning in a plain
    // string: a name with "$&" in it would bring the placeholder back.
    const ask = (over: HostWindow, signal: AbortSignal) =>
      show(over, {
        type: "question",
        message: text("chat.browserAccess.title").replaceAll("{browser}", () => browser.name),
        detail: text("chat.browserAccess.body").replaceAll("{browser}", () => browser.name),
        buttons: [text("chat.browserAccess.allow"), text("chat.browserAccess.notNow")],
        cancelButton: 1,
        signal,
      });
    return control.authorize(browser, expiresUnixMs, () =>
      askBrowserAccess({
        window,
        signal: prompts.signal,
        expiresUnixMs,
        // Button 0 is the one that allows; the other button and a dismissed dialog both give 1,
        // through cancelButton, and count as a refusal.
        show: async (over, signal) => (await ask(over, signal)) === 0,
      }),
    );
  };

  const driver = createComputerUseDriver({
    platform,
    enabled,
    authorize,
    async load(mayUse) {
      const { createEmbeddedDriver } = loadModule();
      return createEmbeddedDriver(
        driverPath ?? "",
        "",
        hostBundleId,
        (error) => reportMainError(error, { site: "main.cua-exit" }),
        mayUse,
        () => askRestart({ platform, window, dialogs, text, restart }),
        () => text("chat.computerUse.unsupportedDesktop"),
      );
    },
    // The answer tells whether the explanation was given, not whether control took the
    // acknowledgement; the latter just decides if the pages are told.
    async explain() {
      const isExplained = await explanation.explain();
      if (isExplained && (await control.acknowledge())) notify();
      return isExplained;
    },
    async macPermissions() {
      const { currentPermissions } = loadModule();
      if (!currentPermissions) throw new Error("permissions unavailable");
      return currentPermissions();
    },
  });

  registerChannel(channels, computerUseRequests.computerUse, {
    async handle(request) {
      switch (request.action) {
        case "prepare":
          locale = request.locale;
          return control.prepare();
        case "remember":
          return control.remember(request.sessionId);
        case "notice":
          return control.notice();
        case "browsers": {
          const [browsers, apps] = await Promise.all([control.browsers(), driver.rememberedApps()]);
          return { browsers: browsers.map((browser) => describeBrowser(platform, browser, apps)) };
        }
        case "removeBrowser":
          // A refusal becomes an error, so a page cannot take DONE for a removal that did not
          // happen.
          if (!(await control.removeBrowser(request.key))) throw new Error("The browser is still allowed");
          return DONE;
        case "permissions":
          return driver.permissions();
        case "restart": {
          // The state is read afresh, so a click on an outdated page does not restart the
          // application. DONE is also the answer when no restart was due.
          const permissions = await driver.permissions();
          if (permissions.kind === "macos" && permissions.restart) restart();
          return DONE;
        }
      }
    },
  });

  const sign = createUseSign(notifications, text, (session_id) => {
    // Until bindControl has supplied the Runtime there is nothing to call, and the cancellation is
    // skipped.
    if (runtime) void runtime.call(sessionTools.cancel, { session_id, origin: "person" });
  });

  // Withdraws open browser questions. An aborted controller stays aborted, so without a new one
  // each later question would start with a signal that has already fired.
  const endPrompts = () => {
    prompts.abort();
    prompts = new AbortController();
  };

  return {
    permissions: driver.permissions,
    prepare: driver.prepare,
    retry,
    requestSetupPermission: driver.requestSetupPermission,
    // The native module is loaded when this is called, not at start, so its absence does not
    // hinder the rest. Being async, it turns a failed load into a rejection.
    loadPasswordFocus: async (): Promise<() => FocusedElement | null> =>
      focusedElementReader(platform, loadNativeInterface(resourceFolder)),
    bindControl(tools: RuntimeCaller, proof: () => string | undefined): void {
      runtime = tools;
      control.bind(tools, proof);
    },
    // The sign changes before the driver gets the request, so it has already begun while a tool
    // call runs. Other methods go straight to the driver.
    request(method: string, params: unknown, channel: string): Promise<unknown> {
      if (method === "tools/call") sign.begin(channel);
      if (method === "session/close") sign.end(channel);
      return driver.request(method, params, channel);
    },
    // The driver looks first and control follows; if the driver's review fails, control's does not
    // run.
    async reviewPermissions(): Promise<void> {
      await driver.reviewPermissions();
      await control.review();
    },
    restore: driver.restore,
    async resetSessions(): Promise<void> {
      endPrompts();
      sign.end();
      await driver.resetSessions();
    },
    async stop(): Promise<void> {
      endPrompts();
      sign.end();
      explanation.stop();
      await driver.stop();
    },
  };
}

export interface DesktopComputerUse {
  /** Starts what the Runtime asks, unless it runs. */
  readonly resume: () => Promise<void>;
  /** Whenever a window gains focus: the person may have changed something outside Mivo. */
  readonly retry: () => void;
  readonly bindRuntime: (tools: RuntimeCaller) => void;
  /**
   * Undefined until the broker runs, and again as soon as it is being stopped.
   */
  readonly brokerEndpoint: (PrivateEndpointAddress & { readonly provider: true }) | undefined;
}

interface StartOptions extends HostOptions {
  readonly runtimeDirectory: string;
  readonly lifetime: StopSequence;
}

/** Offers the screen to the Runtime, until the Runtime has ended. */
export async function startDesktopComputerUse(options: StartOptions): Promise<DesktopComputerUse> {
  const { host, platform, driverPath, resourceFolder, runtimeDirectory, lifetime } = options;
  const computerUse = createComputerUseHost(options);
  // Notifications and the microphone need permissions without a driver too, so macOS gets the
  // channel in either case and just the computer part falls away.
  if (platform === "darwin") registerPermissions(host, resourceFolder, driverPath ? computerUse : undefined);
  if (driverPath === undefined)
    return { resume: async () => {}, retry: () => {}, bindRuntime: () => {}, brokerEndpoint: undefined };

  let endpoint: PrivateEndpoint | undefined;
  let broker: CuaBroker | undefined;

  // Does nothing once a broker runs. The broker is assigned last, so a failure in an earlier step
  // leaves it undefined and the next resume goes through the steps again.
  async function start(): Promise<void> {
    if (broker) return;
    // An endpoint from an earlier start is used again, and restore runs on it before the broker
    // takes its path.
    endpoint ??= await allocatePrivateEndpoint(runtimeDirectory);
    await endpoint.restore();
    await computerUse.restore();
    const { prepare, resetSessions, request, loadPasswordFocus } = computerUse;
    // Typing a secret uses the same way as other tool calls, so the use sign begins for it as
    // well.
    const callTool = (call: object, channel: string) => request("tools/call", call, channel);
    broker = await startCuaBroker(endpoint.path, endpoint.secret, {
      prepare,
      resetSessions,
      request,
      typeSecret: (channel, text, isConnected) =>
        typeSecretIntoFocus(platform, callTool, channel, text, isConnected, loadPasswordFocus),
    });
  }

  async function stop(): Promise<void> {
    const running = broker;
    // Cleared before the wait, so that brokerEndpoint and the proof stop giving out the secret
    // while the broker is still closing.
    broker = undefined;
    await running?.stop();
  }

  // The former function is taken out before it is replaced; looked up inside the new one, it would
  // be the new one calling itself.
  const { stopAfterRuntime } = lifetime;
  lifetime.stopAfterRuntime = async (stopRuntime) => {
    try {
      await stopAfterRuntime(stopRuntime);
    } finally {
      // One after the other: the broker stops taking requests, then the driver ends, and the
      // endpoint goes last because the broker uses its path. A step that fails is reported and the
      // next still runs, also when stopping the Runtime threw.
      for (const step of [stop, computerUse.stop, async () => endpoint?.dispose()])
        await step().catch((error: unknown) => reportMainError(error, { site: "main.cua-stop" }));
    }
  };

  // A failed start is reported, not thrown, so the application comes up without a broker and a
  // later resume can try again.
  const resume = () => start().catch((error) => reportMainError(error, { site: "main.cua-resume" }));
  await resume();
  return {
    resume,
    retry: () => void (broker && computerUse.retry()),
    // The secret is read when control asks for the proof, so it belongs to the broker of that
    // moment.
    bindRuntime: (tools) => computerUse.bindControl(tools, () => broker?.secret),
    // A getter, because the broker can come with a later resume; a plain property would keep the
    // value from the time of the return.
    get brokerEndpoint() {
      return broker && ({ path: broker.path, secret: broker.secret, provider: true } as const);
    },
  };
}

function registerPermissions(
  { app, channels, preferences, shell }: DesktopHost,
  resourceFolder: string,
  computerUse: ComputerUseHost | undefined,
): void {
  // The native interface goes in as a function, so nothing is loaded before a permission call
  // needs it.
  const native = loadMacPermissions(resourceFolder, () => loadNativeInterface(resourceFolder));
  const { readNotifications, requestNotifications, requestScreenRecording } = native;
  registerMacPermissionsIpc({
    channels,
    preferences,
    readNotifications,
    requestNotifications,
    openSettings: shell.openExternal,
    computer: computerUse && {
      permissions: computerUse.permissions,
      // The system's own question is passed on as a function, which leaves it to the driver when
      // to put it.
      request: (permission) =>
        computerUse.requestSetupPermission(() =>
          permission === "accessibility"
            ? preferences.isTrustedForAccessibility(true)
            : requestScreenRecording(),
        ),
      review: computerUse.reviewPermissions,
    },
    restart: () => restartApp(app),
  });
}

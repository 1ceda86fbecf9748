import {
  APP_VERSION_CHANNEL,
  CONNECTOR_RETURN_SCHEME_ARGUMENT,
  LOCALE_CHANNEL,
} from "@mivo/shared/bridge/channels";
import { LocaleRequestSchema } from "@mivo/shared/i18n/locales";
import type { DesktopHost } from "../host";
import { createSchemeHandler, MIVO_SCHEME, webSource } from "../window/app-scheme";
import { registerChannel } from "../window/channel";
import { setCurrentLocale } from "./locale";
import { APP_START_URL, preloadPath } from "./paths";

/** Starts Mivo, from the first thing the host must know to the page in its window. */
export async function startDesktop(host: DesktopHost): Promise<void> {
  const { app, channels, network, scheme, windows } = host;

  scheme.registerPrivileged([MIVO_SCHEME]);
  await app.whenReady();

  const source = webSource(app.argv, app.appPath, app.packaged);
  scheme.handle(MIVO_SCHEME.scheme, createSchemeHandler(source, network.fetch));

  registerChannel(channels, APP_VERSION_CHANNEL, { handle: () => app.version });
  registerChannel(channels, LOCALE_CHANNEL, {
    payload: LocaleRequestSchema,
    handle: ({ locale }) => setCurrentLocale(locale),
  });

  const window = windows.open({
    title: "Mivo",
    width: 1280,
    height: 800,
    bridgeScript: preloadPath(app.appPath),
    pageArguments: [CONNECTOR_RETURN_SCHEME_ARGUMENT],
  });
  await window.page.load(APP_START_URL);
  window.show();
}

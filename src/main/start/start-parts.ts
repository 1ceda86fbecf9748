import type { Signal } from "@mivo/shared/stores/signal";
import type { SystemFormats } from "../app/locale";
import type { Once } from "../app/once";
import type { BuildInfo, ChannelIdentity } from "../app/release-channel";
import type { DesktopHost } from "../host";
import type { DesktopLocation } from "../runtime/environment";
import type { HeadStart } from "../runtime/head-start";
import type { RuntimeLocator } from "../runtime/locate";
import type { StopSequence } from "../runtime/metadata-broker";
import type { RuntimeTelemetryPolicy } from "../runtime/telemetry-policy";
import type { LastSave } from "../window/last-save";
import type { ViewFrameRegistry } from "../window/view-frames";
import type { Diagnostics } from "./diagnostics";
import type { ReturnLinks } from "./instance";
import type { QuitAfterStop, QuitState } from "./quit";
import type { ServiceUrls } from "./services";

/** What must end with the app. Each part puts its own stop here once it runs. */
export interface Lifetime extends StopSequence {
  stopRuntime: () => Promise<void>;
  /** Starts again what was stopped, where Mivo goes on after all. */
  resume: () => Promise<void>;
  flushWindowState: () => Promise<void>;
  stopAudio: () => Promise<void>;
  savePage: LastSave;
  /** Asks the person, where what they wrote could be stored nowhere. */
  mayLoseWords: () => Promise<boolean>;
}

export const createLifetime = (): Lifetime => ({
  stopRuntime: async () => {},
  resume: async () => {},
  stopAfterRuntime: (stopRuntime) => stopRuntime(),
  flushWindowState: async () => {},
  stopAudio: async () => {},
  savePage: () => null,
  mayLoseWords: async () => true,
});

/** What is settled before the host is ready, for everything that comes after. */
export interface Startup {
  readonly host: DesktopHost;
  readonly platform: NodeJS.Platform;
  readonly build: BuildInfo;
  readonly buildId: string;
  readonly channel: ChannelIdentity;
  readonly formats: SystemFormats;
  readonly location: DesktopLocation;
  readonly locator: RuntimeLocator & { readonly version: string };
  readonly headStart: HeadStart;
  readonly diagnostics: Diagnostics;
  readonly telemetryPolicy: RuntimeTelemetryPolicy;
  readonly links: ReturnLinks;
  /** Whether the user-data folder is ready; false when this start has come to its end. */
  readonly storage: Promise<boolean>;
  /** Nothing when this start has come to its end. */
  readonly services: ServiceUrls | undefined;
  readonly viewFrames: ViewFrameRegistry;
  readonly lifetime: Lifetime;
  readonly quit: QuitState;
  readonly quitAfterStop: QuitAfterStop;
  /** Chromium has the page's document, or is not going to ask for it. */
  readonly documentSent: Once;
  readonly windowShown: Once;
  /** Whoever was signed in is not any more, and nothing of theirs may stay to be seen. */
  readonly personLeft: Signal;
}

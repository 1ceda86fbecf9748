import { join, resolve } from "node:path";
import { locateCuaDriver, type RuntimeLocator } from "./locate";
import { runtimeDirectory } from "./paths";

/** Where this run of the application keeps its files, and under which environment it was started. */
export interface DesktopLocation {
  readonly home: string;
  readonly userData: string;
  readonly packaged: boolean;
  readonly env: NodeJS.ProcessEnv;
  /** The address of the relay, which the Runtime takes from here alone: coworkers can write its files. */
  readonly relay: string | undefined;
  /** Whether the Runtime must not send telemetry, as of now. */
  readonly runtimeTelemetryOff?: () => boolean;
}

export const isTelemetryOff = (env: NodeJS.ProcessEnv): boolean =>
  env.MIVO_TELEMETRY?.trim().toLowerCase() === "off";

const KEPT_NAMES = ["MIVO_LOG", "MIVO_TELEMETRY"];

/** What a person's shell sets for a Runtime or a Codex of its own must not reach the application's. */
const isForeign = (name: string): boolean => {
  const upper = name.toUpperCase();
  return upper === "CODEX_HOME" || (upper.startsWith("MIVO_") && !KEPT_NAMES.includes(name));
};

/** The whole environment of every program that is started on the Runtime's behalf. */
export function runtimeEnvironment(
  location: Omit<DesktopLocation, "home">,
  driver?: string,
  version?: string,
): NodeJS.ProcessEnv {
  const { env: parent, packaged, relay, runtimeTelemetryOff } = location;
  const directory = resolve(runtimeDirectory(location));
  const telemetry = packaged || isTelemetryOff(parent) ? parent.MIVO_TELEMETRY : "errors";
  const env: NodeJS.ProcessEnv = {
    ...Object.fromEntries(Object.entries(parent).filter(([name]) => !isForeign(name))),
    CODEX_HOME: join(directory, "engines", "codex"),
    MIVO_LOG: "info",
    MIVO_RUNTIME_DIR: directory,
    MIVO_DISABLE_UPDATES: "true",
    MIVO_EMBEDDED_IN: "work",
    ...(parent.CODEX_HOME !== undefined && { MIVO_PERSONAL_CODEX_HOME: parent.CODEX_HOME }),
    ...(version !== undefined && { MIVO_DESKTOP_VERSION: version }),
    ...(relay !== undefined && { MIVO_RELAY_URL: relay }),
    ...(driver !== undefined && { MIVO_CUA_DRIVER: driver }),
    ...(!packaged && { MIVO_SECRETS_BACKEND: "file" }),
  };
  // Asked at each start of a program, so that a restarted daemon follows a policy that has changed.
  Object.defineProperty(env, "MIVO_TELEMETRY", {
    enumerable: true,
    get: () => (runtimeTelemetryOff?.() === true ? "off" : telemetry),
  });
  return env;
}

export const locatedRuntimeEnvironment = (
  location: Omit<DesktopLocation, "home">,
  locator: RuntimeLocator & { readonly version: string },
): NodeJS.ProcessEnv => runtimeEnvironment(location, locateCuaDriver(locator), locator.version);

import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { replaceFile } from "@mivo/node/replace-file";
import type { PostHog } from "posthog-node";
import type { HostNetwork } from "../../host";
import { reportMainError } from "../../process/errors";

export interface AnalyticsEvent {
  /** The person, by the id of their account. */
  readonly distinctId: string;
  readonly event: string;
  readonly properties: Readonly<Record<string, unknown>>;
}

export interface AnalyticsSink {
  capture(event: AnalyticsEvent): void;
  /** Sends what waits, for at most that long. */
  shutdown(ms: number): Promise<void>;
}

/** What counting the use of the application needs of the computer. */
export interface UsageHost {
  sink(projectKey: string): AnalyticsSink;
  /** The day file: null when it cannot be read. */
  readonly files: { read(): Promise<string | null>; write(text: string): Promise<void> };
  /** Calls again and again, without keeping the process alive, until told to stop. */
  repeat(ms: number, action: () => void): () => void;
  now(): Date;
  /** What the settings site says now; fails when it says nothing. */
  readSettings(): Promise<unknown>;
}

export const usageFile = ({ userData }: { readonly userData: string }): string =>
  join(userData, "telemetry-usage.json");

interface UsageAddresses {
  readonly analyticsOrigin: string;
  readonly settingsSite: string;
}

const SETTINGS_TIMEOUT_MS = 5000;

export function createUsageHost(
  file: string,
  fetch: HostNetwork["fetch"],
  { analyticsOrigin, settingsSite }: UsageAddresses,
): UsageHost {
  return {
    sink: (projectKey) => createPosthogSink(projectKey, analyticsOrigin, fetch),
    files: {
      read: () => readFile(file, "utf8").catch(() => null),
      async write(text) {
        await mkdir(dirname(file), { recursive: true });
        await replaceFile(file, text);
      },
    },
    repeat(ms, action) {
      const timer = setInterval(action, ms).unref();
      return () => clearInterval(timer);
    },
    now: () => new Date(),
    async readSettings() {
      const response = await fetch(`${settingsSite}/version.json`, {
        signal: AbortSignal.timeout(SETTINGS_TIMEOUT_MS),
      });
      if (!response.ok) throw new Error(`The settings site answered ${response.status}`);
      return response.json();
    },
  };
}

/** Sends events in small batches. The library is loaded with the first one. */
export function createPosthogSink(
  projectKey: string,
  host: string,
  fetch: HostNetwork["fetch"],
): AnalyticsSink {
  let created: Promise<PostHog> | undefined;
  const client = () => {
    created ??= create();
    return created;
  };
  const create = async () => {
    try {
      const { PostHog } = await import("posthog-node");
      return new PostHog(projectKey, {
        host,
        fetch: (url, options) => fetch(url, options as RequestInit),
        flushAt: 5,
        flushInterval: 10_000,
        preloadFeatureFlags: false,
        disableGeoip: false,
        enableExceptionAutocapture: false,
      });
    } catch (error) {
      reportMainError(error, { site: "main.usage.posthog" });
      throw error;
    }
  };
  return {
    capture(event) {
      client().then(
        (posthog) => posthog.capture({ ...event, properties: { ...event.properties } }),
        () => {},
      );
    },
    shutdown: async (ms) => (await client()).shutdown(ms),
  };
}

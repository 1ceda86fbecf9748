import type { Event } from "@sentry/core";
import { z } from "zod";
import { createOnce, type Once } from "../app/once";
import type { HostApp } from "../host";
import { reportMainError } from "../process/errors";
import type { ProcessRunner } from "../process/runner";
import { createResourceMonitor, type ResourceMonitor, resourcePressure } from "./resources";

// What every event says of the computer that it comes from: how loaded it is, and by which id the Runtime knows it.

let monitor: ResourceMonitor | undefined;

/** Starts to watch how loaded the computer is. Once for a process. */
export function watchMachine(app: Pick<HostApp, "whenReady" | "processMetrics">): void {
  if (monitor) return;
  let isReady = false;
  void app.whenReady().then(() => {
    isReady = true;
  });
  const ownBytes = () => {
    if (!isReady) return process.memoryUsage.rss();
    const shown = app.processMetrics().filter(({ type }) => type === "main" || type === "page");
    return shown.reduce((total, { memoryKb }) => total + memoryKb * 1024, 0);
  };
  monitor = createResourceMonitor({ processBytes: ownBytes });
}

const MAX_WAITING = 32;
const SETTLE_MS = 1000;

interface InstallId {
  id: string | undefined;
  isSettled: boolean;
  waiting: number;
  readonly settled: Once;
  timer: NodeJS.Timeout | undefined;
}

const unknownInstallId = (): InstallId => ({
  id: undefined,
  isSettled: false,
  waiting: 0,
  timer: undefined,
  settled: createOnce(),
});

let install = unknownInstallId();

/** Forgets the id: events wait for it anew. */
export function resetRuntimeInstallId(): void {
  install.settled.tell();
  clearTimeout(install.timer);
  install = unknownInstallId();
}

/** Tells by which id the Runtime knows this installation; whatever is no id says that there is none. */
export function setRuntimeInstallId(value: unknown): void {
  install.id = z.uuid().safeParse(value).data;
  install.isSettled = true;
  clearTimeout(install.timer);
  install.settled.tell();
}

/** Asks the Runtime's command-line tool for the id. */
export async function readRuntimeInstallId(command: string, run: ProcessRunner): Promise<string | undefined> {
  try {
    const result = await run(command, ["telemetry", "status"], { timeoutMs: SETTLE_MS });
    if (result.status !== "exited" || result.code !== 0) return undefined;
    const id = /^install id: (\S+)\s*$/m.exec(result.stdout)?.[1];
    return z.uuid().safeParse(id).data;
  } catch (error) {
    reportMainError(error, { site: "main.telemetry.install-id" });
    return undefined;
  }
}

/** Completes an event, or gives nothing for one more than may wait for the Runtime's id. */
export async function identifyEvent(event: Event): Promise<Event | undefined> {
  const machine = monitor?.snapshot();
  const current = install;
  if (!current.isSettled) {
    if (current.waiting >= MAX_WAITING) return undefined;
    current.timer ??= setTimeout(() => setRuntimeInstallId(undefined), SETTLE_MS).unref();
    current.waiting++;
    await current.settled.happened;
    current.waiting--;
  }
  const { runtime_install_id: _, ...tags } = event.tags ?? {};
  const { id } = current;
  const breadcrumb = { category: "telemetry", level: "warning" as const, timestamp: Date.now() / 1000 };
  return {
    ...event,
    tags: { ...tags, ...(machine && resourcePressure(machine)), ...(id && { runtime_install_id: id }) },
    ...(machine && { contexts: { ...event.contexts, machine: { ...machine } } }),
    ...(!id && {
      breadcrumbs: [
        ...(event.breadcrumbs ?? []),
        { ...breadcrumb, data: { reason: "runtime-id-unavailable" } },
      ],
    }),
  };
}

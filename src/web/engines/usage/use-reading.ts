import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useState } from "react";
import { currentOwner } from "../../stores/owner-key";
import { keepRecentUsage, type ReportedUsage, type Usage, type UsageReader } from "./reading";

/** Whether the app can say anything of its plan now. */
export type UsageReadiness = "checking" | "ready" | "signedOut" | "unavailable";

export interface UsageReading {
  readonly usage: Usage | { readonly status: "loading" };
  /** What was last reported, for as long as the next reading is under way. */
  readonly known: ReportedUsage | null;
  /** Has the app looked at anew; null where nothing can be read. */
  readonly refresh: (() => void) | null;
}

interface Request {
  readonly reader: UsageReader | null;
  readonly readiness: UsageReadiness;
  readonly refresh: boolean;
}

/** Reads the usage, and again whenever another reader is given or the person asks for it. */
export function useUsageReading(readiness: UsageReadiness, reader: UsageReader | null): UsageReading {
  const [request, setRequest] = useState<Request>({ reader, readiness, refresh: false });
  const [read, setRead] = useState<{ readonly request: Request; readonly usage: Usage } | null>(null);
  if (request.reader !== reader || request.readiness !== readiness)
    setRequest({ reader, readiness, refresh: false });

  useEffect(() => {
    if (request.readiness !== "ready" || !request.reader) return;
    const controller = new AbortController();
    const isCurrent = currentOwner("screen");
    const failed = (error: unknown): Usage => {
      reportHandledError(error, { site: "engines.usage.read" });
      return { status: "error" };
    };
    void request
      .reader(controller.signal, request.refresh)
      .catch(failed)
      .then((usage) => {
        if (controller.signal.aborted || !isCurrent()) return;
        setRead((before) => {
          const known = before && isSameOwner(before.request, request) ? before.usage : null;
          return { request, usage: keepRecentUsage(usage, known) };
        });
      });
    return () => controller.abort();
  }, [request]);

  const known = read && isSameOwner(read.request, request) ? read.usage : null;
  return {
    usage: read?.request === request ? read.usage : usageStatusOf(readiness, reader),
    known: known?.status === "reported" ? known : null,
    refresh: reader && (() => setRequest({ reader, readiness, refresh: true })),
  };
}

const isSameOwner = (a: Request, b: Request): boolean => a.reader === b.reader && a.readiness === b.readiness;

/** What is there to say before anything was read. */
function usageStatusOf(readiness: UsageReadiness, reader: UsageReader | null): UsageReading["usage"] {
  if (readiness === "signedOut") return { status: "signedOut" };
  const isExpected = readiness === "checking" || (readiness === "ready" && reader !== null);
  return { status: isExpected ? "loading" : "unavailable" };
}

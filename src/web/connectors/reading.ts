import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useState } from "react";
import { useStableCallback } from "../hooks/stable-callback";
import { type ConnectorClient, isSameOwner } from "./client";

interface Read<Value> {
  readonly client: ConnectorClient;
  /** What was read; null once a read that failed is over and done with. */
  readonly key: string | number | null;
  /** What the last read that worked gave. */
  readonly value: Value | null;
  readonly hasFailed: boolean;
}

interface Reading<Value> {
  readonly value: Value | null;
  readonly status: "loading" | "failed" | "ready";
}

/**
 * Reads anew for each client and key. What the same account had before is shown until then; what comes too late is
 * dropped.
 * A read that gives null has failed.
 */
export function useReading<Value>(
  client: ConnectorClient | null,
  key: string | number,
  read: (client: ConnectorClient, signal: AbortSignal) => Promise<Value | null>,
  site: string,
  /** What was read before by another view. */
  before: Value | null = null,
): Reading<Value> {
  const [last, setLast] = useState<Read<Value> | null>(
    () => client && before && { client, key: "", value: before, hasFailed: false },
  );
  const readNow = useStableCallback(read);
  useEffect(() => {
    if (!client) return;
    const stop = new AbortController();
    const settle = (value: Value | null) => {
      if (stop.signal.aborted) return;
      setLast((known) => ({
        client,
        key,
        hasFailed: value === null,
        value: value ?? (known && isSameOwner(known.client, client) ? known.value : null),
      }));
    };
    readNow(client, stop.signal).then(settle, (error: unknown) => {
      reportHandledError(error, { site });
      settle(null);
    });
    return () => {
      stop.abort();
      // The same is read anew when it is wanted again.
      setLast((known) => (known?.hasFailed ? { ...known, key: null } : known));
    };
  }, [client, key, site, readNow]);
  if (!client || !last || !isSameOwner(last.client, client)) return { value: null, status: "loading" };
  const { value, hasFailed } = last;
  if (!hasFailed) return { value, status: "ready" };
  return { value, status: last.client === client && last.key === key ? "failed" : "loading" };
}

/*
 * Downloads one version's archive and has the connected runtime read out its files, only when
 * asked to. `load` stops any earlier run, then takes the download and the runtime call in turn
 * under one abort signal, and settles the state from the result.
 */
import type { Version } from "@mivo/shared/marketplace/contract";
import type { ExportFile } from "@mivo/shared/marketplace/export";
import { marketplaceTools } from "@mivo/shared/runtime/protocol/tools/marketplace";
import { useEffect, useRef, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { currentRuntime } from "../../stores/current-runtime";
import { base64OfBytes } from "../archive";
import type { MarketplaceCaller } from "../caller";

const PREVIEW_TIMEOUT_MS = 30_000;

interface PreviewOptions {
  readonly client: MarketplaceCaller;
  readonly version: Version;
  readonly onUnauthorized: () => void;
  readonly onWithdrawn: () => void;
}

interface Preview {
  readonly phase: "idle" | "loading" | "failed";
  /** Null before the person asked for them. */
  readonly files: readonly ExportFile[] | null;
}

type Result = readonly ExportFile[] | "unauthorized" | "withdrawn" | "failed";

/**
 * Every failure comes back as a string, which is how `load` tells it from a list of files.
 * `unauthorized` and `withdrawn` keep their names because each has its own callback; a missing
 * runtime counts as `failed`.
 */
async function readFiles(client: MarketplaceCaller, version: Version, signal: AbortSignal): Promise<Result> {
  const { listing_id, version_id, sha256 } = version;
  const download = await client.download(listing_id, version_id, signal);
  if (!download.ok)
    return download.error === "unauthorized" || download.error === "withdrawn" ? download.error : "failed";
  // Looked up after the download, so the call goes to the runtime that is current by then.
  const runtime = currentRuntime();
  if (!runtime || signal.aborted) return "failed";
  const preview = await runtime.call(
    marketplaceTools.marketplace_preview,
    { archive_base64: base64OfBytes(download.value.bytes), sha256 },
    { signal, timeout: PREVIEW_TIMEOUT_MS },
  );
  return preview.ok ? preview.data.files : "failed";
}

/** Downloads a version and reads its files without writing any of them; nothing happens before `load`. */
export function useMarketplacePreview({ client, version, onUnauthorized, onWithdrawn }: PreviewOptions) {
  const [preview, setPreview] = useState<Preview>({ phase: "idle", files: null });
  const running = useRef<AbortController | null>(null);
  useEffect(() => () => running.current?.abort(), []);

  const load = useStableCallback(async () => {
    running.current?.abort();
    const stop = new AbortController();
    running.current = stop;
    setPreview(({ files }) => ({ phase: "loading", files }));
    const result = await readFiles(client, version, stop.signal);
    // A newer `load` or an unmount has taken over, so this run may neither set state nor call
    // back.
    if (stop.signal.aborted) return;
    if (typeof result !== "string") setPreview({ phase: "idle", files: result });
    else if (result === "failed") setPreview(({ files }) => ({ phase: "failed", files }));
    else {
      // Files from an earlier run are dropped here, whereas a plain failure keeps them.
      setPreview({ phase: "idle", files: null });
      if (result === "withdrawn") onWithdrawn();
      else onUnauthorized();
    }
  });
  return { ...preview, load };
}

import type { SentryClient, SentrySession } from "./client";

const PREFLIGHT_MS = 15_000;

/** The one crash-report session of this run of the app. */
interface SessionHolder {
  /** Only the first call counts, whoever signs in later. */
  readonly begin: (userId: string, allowed: () => boolean) => void;
  readonly end: (status: "exited" | "crashed") => Promise<void>;
}

export function createSessionHolder(client: Pick<SentryClient, "startSentrySession">): SessionHolder {
  let hasBegun = false;
  let session: SentrySession | undefined;
  return {
    begin(userId, allowed) {
      if (hasBegun) return;
      hasBegun = true;
      session = client.startSentrySession(userId, allowed);
    },
    async end(status) {
      const ending = session;
      session = undefined;
      await ending?.end(status);
    },
  };
}

/** Starts the crash-report client as soon as reports are known to be allowed, and lets out what waits. */
export async function preflightSentry(
  { startSentryClient, flush }: Pick<SentryClient, "startSentryClient" | "flush">,
  allowed: () => boolean,
): Promise<void> {
  if (allowed() && startSentryClient(false)) await flush(PREFLIGHT_MS);
}

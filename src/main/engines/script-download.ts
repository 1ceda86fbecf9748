/*
 * Downloads an install script and hands its text on only if it passes the checks in refusalOf.
 * fetchFollowingRedirects follows redirects one by one and keeps count in a Progress object, which
 * its errors carry too. fetchInstallScript judges the final response, and turns refusals and
 * broken downloads alike into one reported error and a returned failure text, so its caller has
 * nothing to catch.
 */
import { text } from "node:stream/consumers";
import { digestOf } from "@mivo/node/digest";
import type { HostRequest } from "../host";
import { reportMainError } from "../process/errors";
import type { EngineSources, PlannedEngine } from "./sources";

// An install script is run only as it was when somebody looked through it: its digest is part of the build.

/** Browsers give up after as many. */
const MAX_REDIRECTS = 20;
/**
 * One limit for the whole exchange, from the request to the last of the body; neither redirects
 * nor arriving data renew it.
 */
const STALLED_MS = 60_000;

type FailureKind = "network" | "http" | "vendor" | "non_script" | "unknown_script";

interface Progress {
  /** The last one seen. */
  status: number | "none";
  redirects: number;
}

export class ScriptDownloadError extends Error {
  constructor(kind: FailureKind, { status, redirects }: Progress, cause?: unknown) {
    const own = cause instanceof Error ? cause.message : "";
    // Only a bare network error code gets into the message; other wording becomes "Error" and
    // stays in `cause`. A missing page after one redirect reads "script download: failed (http,
    // status=404, redirects=1)".
    const error =
      kind === "network" ? `, error=${/^net::ERR_[A-Z0-9_]{1,64}$/.test(own) ? own : "Error"}` : "";
    super(`script download: failed (${kind}, status=${status}, redirects=${redirects}${error})`, { cause });
    this.name = "ScriptDownloadError";
  }
}

export interface FollowedResponse extends Progress {
  readonly status: number;
  readonly contentType: string;
  readonly body: string;
  /** The last address. */
  readonly url: string;
}

/** Reads an address and tells where it led in the end. */
export function fetchFollowingRedirects(
  makeRequest: (url: string) => HostRequest,
  url: string,
  version: string,
): Promise<FollowedResponse> {
  return new Promise((resolve, reject) => {
    // Changed as the request goes on, so that a failure tells how far it came; "none" means that
    // no answer was seen.
    const progress: Progress = { status: "none", redirects: 0 };
    let address = url;
    const request = makeRequest(url);
    // May be called more than once: a promise settles only once, so later calls change nothing.
    const fail = (cause: unknown) => {
      clearTimeout(timer);
      reject(new ScriptDownloadError("network", progress, cause));
    };
    const giveUp = (reason: string) => {
      request.abort();
      fail(new Error(reason));
    };
    const timer = setTimeout(() => giveUp("The server did not answer in time"), STALLED_MS);
    request.on("redirect", (status, next) => {
      progress.status = status;
      progress.redirects += 1;
      address = next;
      // The 20th redirect is still followed and the 21st gives up. This reason is worded like a
      // network error code, so it shows in the message.
      if (progress.redirects > MAX_REDIRECTS) giveUp("net::ERR_TOO_MANY_REDIRECTS");
      else request.followRedirect();
    });
    request.on("response", (response) => {
      const status = response.statusCode;
      progress.status = status;
      const contentType = String(response.headers["content-type"] ?? "");
      // The timer runs until the body has been read, and a body that breaks off counts as a
      // network failure.
      text(response).then((body) => {
        clearTimeout(timer);
        resolve({ ...progress, status, contentType, body, url: address });
      }, fail);
    });
    request.on("error", fail);
    request.setHeader("User-Agent", `Mivo/${version}`);
    request.send();
  });
}

export type ScriptFetcher = (url: string) => Promise<FollowedResponse>;

/** The text of an engine's install script, if it is one that may be run. */
export async function fetchInstallScript(
  { fetchScript, sources }: { readonly fetchScript: ScriptFetcher; readonly sources: EngineSources },
  engine: PlannedEngine,
  url: string,
): Promise<{ readonly body: string } | { readonly failure: string }> {
  try {
    const response = await fetchScript(url);
    const kind = refusalOf(sources, engine, response);
    // Thrown into the catch just below, so that refusals are reported in the same way as failed
    // downloads.
    if (kind !== null) throw new ScriptDownloadError(kind, response);
    return { body: response.body };
  } catch (caught) {
    // Anything else that was thrown is wrapped as a network failure without a status.
    const error =
      caught instanceof ScriptDownloadError
        ? caught
        : new ScriptDownloadError("network", { status: "none", redirects: 0 }, caught);
    const installDiagnostic = `${engine}: ${error.message}`;
    reportMainError(error, { site: "main.engine.download", installDiagnostic });
    return { failure: error.message };
  }
}

function refusalOf(
  sources: EngineSources,
  engine: PlannedEngine,
  response: FollowedResponse,
): FailureKind | null {
  const { status, url, contentType, body } = response;
  // The first reason found wins: an HTML page with status 404 is "http" and not "non_script".
  if (status < 200 || status > 299) return "http";
  // Checks the address where the redirects ended, not the one that was asked for.
  if (!sources.isAllowedScriptOrigin(engine, url)) return "vendor";
  const start = body.trimStart();
  const isPage = contentType.toLowerCase().includes("text/html") || start === "" || start.startsWith("<");
  if (isPage || new URL(url).pathname === "/cli") return "non_script";
  // The digest covers the body as it was received, not the trimmed `start`, so a change in white
  // space alone makes a script unknown.
  return sources.isKnownScript(engine, digestOf(body)) ? null : "unknown_script";
}

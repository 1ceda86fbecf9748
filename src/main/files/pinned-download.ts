import { buildSettings } from "../app/build-settings";
import type { HostNetwork, HostRequest, HostResponse } from "../host";

// Every byte of the models and programs for speech comes through here: only from hosts that this build names, over
// redirects too. Who calls checks sizes and digests.

export const { modelHosts: MODEL_HOSTS, releaseHosts: RELEASE_HOSTS } = buildSettings.speech;

const MAX_REDIRECTS = 5;

export class PinnedHostError extends Error {
  override readonly name = "PinnedHostError";
  readonly kind = "host";

  constructor() {
    super("Pinned download host refused");
  }
}

export function isPinnedUrl(address: string, hosts: readonly string[]): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname, port, username, password } = new URL(address);
  return protocol === "https:" && hosts.includes(hostname) && port + username + password === "";
}

type RequestMaker = (url: string) => HostRequest;

export interface PinnedOptions {
  readonly signal?: AbortSignal;
  readonly headers?: Readonly<Record<string, string>>;
}

export interface PinnedResponse {
  readonly status: number;
  /** A header by its name, in whatever case; one that came several times is joined. */
  readonly header: (name: string) => string | null;
  /** Only with status 200 or 206. Whoever stops reading ends the download. */
  readonly body?: AsyncIterable<Uint8Array>;
}

export function fetchPinned(
  makeRequest: RequestMaker,
  address: string,
  { signal, headers = {} }: PinnedOptions,
  hosts: readonly string[],
  what = "pinned download",
): Promise<PinnedResponse> {
  return new Promise((resolve, reject) => {
    if (!isPinnedUrl(address, hosts)) throw new PinnedHostError();
    signal?.throwIfAborted();
    const request = makeRequest(address);
    let response: HostResponse | undefined;
    let redirects = 0;
    let isAborted = false;

    const abort = () => {
      if (!isAborted) request.abort();
      isAborted = true;
    };
    const forget = () => signal?.removeEventListener("abort", cancel);
    function fail(error: Error): void {
      forget();
      reject(error);
      response?.destroy(error);
      abort();
    }
    function cancel(): void {
      fail(new DOMException("Pinned download cancelled", "AbortError"));
    }

    request.on("redirect", (_status, target) => {
      redirects += 1;
      if (!isPinnedUrl(target, hosts)) fail(new PinnedHostError());
      else if (redirects > MAX_REDIRECTS) fail(new Error("Too many pinned download redirects"));
      else request.followRedirect();
    });
    request.on("error", fail);
    request.on("response", (given) => {
      if (typeof given?.pipe !== "function") return fail(new Error(`Invalid ${what} response`));
      response = given;
      const status = given.statusCode;
      given.once("error", fail);
      given.once("aborted", () => fail(new Error("Pinned download response aborted")));
      given.once("close", () => {
        forget();
        if (!given.readableEnded) abort();
      });
      const header = (name: string) => {
        const found = Object.entries(given.headers).find(([key]) => key.toLowerCase() === name.toLowerCase());
        return found?.[1] === undefined ? null : [found[1]].flat().join(", ");
      };
      const hasBody = status === 200 || status === 206;
      resolve({ status, header, ...(hasBody && { body: given }) });
      if (!hasBody) given.destroy();
    });
    for (const [name, value] of Object.entries(headers)) request.setHeader(name, value);
    signal?.addEventListener("abort", cancel, { once: true });
    request.send();
  });
}

export const fetchDictationModel = (makeRequest: RequestMaker, address: string, options: PinnedOptions) =>
  fetchPinned(makeRequest, address, options, MODEL_HOSTS, "dictation");

export type PinnedFetch = (address: string, options: PinnedOptions) => Promise<PinnedResponse>;

/** The caller's headers, under Mivo's own name. */
export const asMivo = (options: PinnedOptions, version: string): PinnedOptions => ({
  ...options,
  headers: { ...options.headers, "User-Agent": `Mivo/${version}` },
});

/** Requests for pinned downloads; a run from the sources gets the same paths from the services on this computer. */
export function pinnedRequests(network: Pick<HostNetwork, "request">): RequestMaker {
  const { standIn } = buildSettings.speech;
  return (url) => network.request(standIn ? standIn + new URL(url).pathname : url);
}

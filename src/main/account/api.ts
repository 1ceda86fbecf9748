import {
  type AccountErrorCode,
  AccountErrorCodeSchema,
  AccountJsonError,
} from "@mivo/shared/account/contract";
import { z } from "zod";
import type { ChannelIdentity, ReleaseChannel } from "../app/release-channel";
import { type MainReportContext, reportMainError } from "../process/errors";

export type AccountFetch = (url: string, init?: RequestInit) => Promise<Response>;

/** The account service or the sign-in service refused a request. */
export class AccountHttpError extends Error {
  override readonly name = "AccountHttpError";
  readonly status: number;
  readonly code: AccountErrorCode;
  /** The network in front of the service answered for it, because the service itself is down. */
  readonly cloudflareOriginUnavailable: boolean;

  constructor(
    status: number,
    code: AccountErrorCode,
    { message = refusalMessage(status, code), cloudflareOriginUnavailable = false } = {},
  ) {
    super(message);
    this.status = status;
    this.code = code;
    this.cloudflareOriginUnavailable = cloudflareOriginUnavailable;
  }
}

function refusalMessage(status: number, code: AccountErrorCode): string {
  if (status === 401 || status === 403) return "signed_out";
  return code === "email_required" ? code : "failed";
}

/** No answer came; the cause tells why. */
export class AccountTransportError extends Error {
  override readonly name = "AccountTransportError";

  constructor(cause: unknown) {
    super("Account transport failed", { cause });
  }
}

export const isUpdateRequired = (error: unknown): boolean =>
  error instanceof AccountHttpError && error.status === 426 && error.code === "update_required";

export const isSignedOut = (error: unknown): boolean =>
  error instanceof AccountHttpError && error.message === "signed_out";

export const withTransportErrors =
  (fetch: AccountFetch): AccountFetch =>
  async (url, init) => {
    try {
      return await fetch(url, init);
    } catch (cause) {
      throw new AccountTransportError(cause);
    }
  };

const NUMBER = "(?:0|[1-9]\\d{0,8})";
const DESKTOP_VERSION = new RegExp(
  `^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(?<early>alpha|beta)\\.${NUMBER})?(?:\\+[\\dA-Za-z-]+(?:\\.[\\dA-Za-z-]+)*)?$`,
);

function channelOfVersion(version: string): ReleaseChannel | undefined {
  const match = version.length <= 128 ? DESKTOP_VERSION.exec(version) : null;
  return match ? ((match.groups?.early as "alpha" | "beta" | undefined) ?? "stable") : undefined;
}

type VersionedIdentity = Pick<ChannelIdentity, "channel"> & { readonly version: string };

/** Tells our own API, and nobody else, which Mivo is asking. */
export function withDesktopVersionHeaders(
  fetch: AccountFetch,
  apiOrigin: string,
  { version, channel }: VersionedIdentity,
): AccountFetch {
  const versionHeaders = {
    "X-Mivo-Desktop-Version": version,
    "X-Mivo-Desktop-Channel": channelOfVersion(version) ?? channel,
  };
  return (url, init) => {
    if (new URL(url).origin !== apiOrigin) return fetch(url, init);
    const headers = new Headers(init?.headers);
    for (const [name, value] of Object.entries(versionHeaders)) headers.set(name, value);
    return fetch(url, { ...init, headers });
  };
}

export async function readJsonBody(response: Response): Promise<unknown> {
  try {
    return await response.json();
  } catch {
    throw new AccountJsonError(response.status);
  }
}

/** Headers of a request that speaks for a person. */
export const authorized = (token: string): Record<string, string> => ({
  Authorization: `Bearer ${token}`,
  "Content-Type": "application/json",
});

const RefusalSchema = z.object({ error: AccountErrorCodeSchema });

async function refusalOf(response: Response, method: string): Promise<AccountHttpError> {
  const { status } = response;
  try {
    const { data } = RefusalSchema.safeParse(await response.json());
    return new AccountHttpError(status, data?.error ?? "unknown");
  } catch {
    const cloudflareOriginUnavailable = method === "GET" && status >= 520 && status <= 524;
    return new AccountHttpError(status, "unknown", { cloudflareOriginUnavailable });
  }
}

/** A request to the account API: with a body it is sent, without one something is read. */
export type AccountApi = <S extends z.ZodType>(
  path: string,
  token: string,
  reply: S,
  body?: object,
) => Promise<z.output<S>>;

export const createAccountApi =
  (origin: string, fetch: AccountFetch): AccountApi =>
  async (path, token, reply, body) => {
    const method = body ? "POST" : "GET";
    const response = await fetch(new URL(path, origin).href, {
      method,
      headers: authorized(token),
      ...(body && { body: JSON.stringify(body) }),
    });
    if (!response.ok) throw await refusalOf(response, method);
    return reply.parse(await readJsonBody(response));
  };

export type AccountReporter = (error: unknown, site: `main.account.${string}`) => void;

/** Reports what is worth it: a service that is down for everybody is not. */
export function createAccountReporter(isOnline: () => boolean): AccountReporter {
  return (error, site) => {
    if (error instanceof AccountHttpError) {
      if ([502, 503, 504].includes(error.status) || error.cloudflareOriginUnavailable) return;
    }
    reportMainError(error instanceof AccountTransportError ? error.cause : error, {
      site,
      ...reportDetails(error, isOnline),
    });
  };
}

function reportDetails(error: unknown, isOnline: () => boolean): Omit<MainReportContext, "site"> {
  if (error instanceof AccountTransportError)
    return { failure: { kind: "transport" }, ...(!isOnline() && { expected: "offline" }) };
  return error instanceof AccountJsonError ? { httpStatus: error.status } : {};
}

import type { ConnectorTransport } from "@mivo/shared/connectors/store";
import { parseJson } from "@mivo/shared/values/json";
import type { AuthorizationServerMetadata } from "@modelcontextprotocol/client";
import { getDomain } from "tldts";
import { z } from "zod";
import { probeAddress } from "./probe-address";

// A connector's service says itself where one signs in for it, often elsewhere: at another address of its maker's, or at a
// company that does nothing else. It could also name a service that has nothing to do with it, to get the key for that.

type Client = typeof import("@modelcontextprotocol/client");

/** Where services for AI apps usually are. */
const USUAL_PLACES = [
  ["http", "/mcp"],
  ["sse", "/sse"],
] as const;
const LOOK_MS = 5000;
const inTime: typeof fetch = (url, init) => fetch(url, { ...init, signal: AbortSignal.timeout(LOOK_MS) });

/** What a service tells those who come without a key: where to sign in, and for what. */
export async function askService(
  client: Client,
  type: Exclude<ConnectorTransport["type"], "stdio">,
  address: string,
) {
  const answer = await probeAddress(type, address);
  const { resourceMetadataUrl, scope } =
    answer.state === "refused" ? client.extractWWWAuthenticateParams(answer.refusal) : {};
  const metadata = await client
    .discoverOAuthProtectedResourceMetadata(
      address,
      resourceMetadataUrl ? { resourceMetadataUrl } : {},
      inTime,
    )
    .catch(() => undefined);
  return { metadata, scope };
}

/** On "github.io" and the like everybody has a name of their own. */
const makerOf = (address: string) => getDomain(address, { allowPrivateDomains: true });

/** Whether two addresses are one maker's, as their names tell. */
export function haveOneMaker(one: string, other: string): boolean {
  const maker = makerOf(one);
  return new URL(one).origin === new URL(other).origin || (maker !== null && maker === makerOf(other));
}

const ServesSchema = z.object({ protected_resources: z.array(z.url()) });

/** Whether people sign in at a server for other services alone, as far as it tells. */
export async function servesOnlyOthers(
  client: Client,
  server: string,
  metadata: AuthorizationServerMetadata | undefined,
  address: string,
): Promise<boolean> {
  if (haveOneMaker(server, address)) return false;
  const listed = ServesSchema.safeParse(metadata).data?.protected_resources;
  if (listed)
    return !listed.some((configuredResource) =>
      client.checkResourceAllowed({ requestedResource: address, configuredResource }),
    );
  const own = await Promise.all(
    USUAL_PLACES.map(([type, path]) => askService(client, type, new URL(path, server).href)),
  );
  return own.some(({ metadata: service }) => service && haveOneMaker(service.resource, server));
}

const ClaimsSchema = z.object({ aud: z.union([z.string(), z.array(z.string()).nonempty()]) });

/** Whether a key is for other services alone. Most keys tell nothing, or have names of their own for services. */
export function isKeyForOthers(key: string, address: string): boolean {
  const [, claims = ""] = key.split(".");
  const { data } = ClaimsSchema.safeParse(parseJson(Buffer.from(claims, "base64url").toString()));
  const isOthers = (service: string) => /^https?:/.test(service) && !haveOneMaker(service, address);
  return data !== undefined && [data.aud].flat().every(isOthers);
}

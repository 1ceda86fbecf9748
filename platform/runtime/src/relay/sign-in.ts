import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";

// Signing in at the relay: this computer gets a code, and the person confirms it in a browser, here or elsewhere.

const CLIENT_ID = "mivo-runtime";
const DEVICE_GRANT = "urn:ietf:params:oauth:grant-type:device_code";
/** How often to ask when the service does not say. */
const DEFAULT_INTERVAL_S = 5;

const ConfigurationSchema = z.object({ device_authorization_endpoint: z.url(), token_endpoint: z.url() });
const DeviceCodeSchema = z.object({
  device_code: z.string(),
  user_code: z.string().min(1),
  verification_uri: z.string(),
  verification_uri_complete: z.string().nullable().default(null),
  expires_in: z.number(),
  interval: z.number().default(DEFAULT_INTERVAL_S),
});
export type DeviceCode = z.infer<typeof DeviceCodeSchema>;

const TokenReplySchema = z.union([z.object({ access_token: z.string() }), z.object({ error: z.string() })]);

export class SignInRefusal extends Error {
  readonly code: "access_denied" | "expired_token";

  constructor(code: SignInRefusal["code"]) {
    super(code === "access_denied" ? "The sign-in was declined" : "The code was not confirmed in time");
    this.code = code;
  }
}

async function post(url: string, fields: Record<string, string>): Promise<Response> {
  const body = new URLSearchParams({ client_id: CLIENT_ID, ...fields });
  return fetch(url, { method: "POST", body });
}

/** Gives an access token once the person has confirmed; rejects with a `SignInRefusal` when they do not. */
export async function signInAtRelay(origin: string, showCode: (code: DeviceCode) => void): Promise<string> {
  const found = await fetch(new URL("/oidc/.well-known/openid-configuration", origin));
  const { device_authorization_endpoint, token_endpoint } = ConfigurationSchema.parse(await found.json());
  const asked = await post(device_authorization_endpoint, { scope: "openid" });
  const code = DeviceCodeSchema.parse(await asked.json());
  showCode(code);

  const deadline = Date.now() + code.expires_in * 1000;
  let { interval } = code;
  while (Date.now() < deadline) {
    await sleep(interval * 1000);
    const answer = await post(token_endpoint, { grant_type: DEVICE_GRANT, device_code: code.device_code });
    const reply = TokenReplySchema.parse(await answer.json());
    if ("access_token" in reply) return reply.access_token;
    if (reply.error === "slow_down") interval += DEFAULT_INTERVAL_S;
    else if (reply.error === "access_denied" || reply.error === "expired_token")
      throw new SignInRefusal(reply.error);
    else if (reply.error !== "authorization_pending") throw new Error(`The sign-in failed: ${reply.error}`);
  }
  throw new SignInRefusal("expired_token");
}

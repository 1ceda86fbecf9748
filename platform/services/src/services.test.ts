/*
 * Runs the real services on a free loopback port and drives them over HTTP as a browser, a desktop
 * client and a reporter would. Every test gets its own folder, mail list and server, held in
 * shared variables that the hooks replace. `signIn` walks the authorization code flow and hands
 * back tokens, which `refresh` renews and `api` presents. The last test joins the update feed to
 * the desktop host's own updater.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { get } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { createRemoteJWKSet, jwtVerify } from "jose";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createUpdater } from "../../desktop-host/src/desktop/updater";
import { type Services, startServices } from "./server";
import { formPost, openBrowser } from "./testing";

/**
 * Has the 21 lowercase letters that the sign-in records demand of a desktop client id; one
 * character more or fewer would be an unknown client.
 */
const CLIENT_ID = "mivodesktopdevelopmen";
/**
 * The client is registered without a port. Native clients may use any loopback port, so this one
 * is accepted.
 */
const REDIRECT = "http://127.0.0.1:51234/callback";

let folder: string;
let services: Services;
let mails: string[];

/**
 * The restart test passes the previous port to keep the same origin. The folder is left as it is,
 * so a second start finds what the first one saved.
 */
const start = async (port = 0) => {
  services = await startServices({ port, folder, sendMail: (_email, code) => mails.push(code) });
};

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "services-"));
  mails = [];
  await start();
});
// The services stop before their folder goes, so nothing still running needs it.
afterEach(async () => {
  await services.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Goes from the authorization request through the form to the token exchange. Calls that share
 * `visit` share one browser; without it each call opens a new one. A declined sign-in returns the
 * error and skips the exchange.
 */
async function signIn(form: Record<string, string>, visit = openBrowser(services.origin)) {
  const verifier = randomBytes(32).toString("base64url");
  // The challenge is the SHA-256 hash of the verifier. The verifier itself is sent only with the
  // code, which proves that both requests come from the same client.
  const query = new URLSearchParams({
    client_id: CLIENT_ID,
    redirect_uri: REDIRECT,
    response_type: "code",
    scope: "openid profile email identities offline_access urn:logto:scope:organizations",
    resource: services.origin,
    state: "the-state",
    nonce: "the-nonce",
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    prompt: "login consent",
  });
  const page = await visit(`/oidc/auth?${query}`);
  expect(page.text).toContain("Sign in to Mivo");
  // The form has no action of its own, so it is posted to the address where the redirects ended.
  const { url } = await visit(page.url.href, formPost(form));
  // The test starts no listener at the redirect address; it reads the code or error from the URL
  // alone.
  expect(url.href.startsWith(REDIRECT)).toBe(true);
  expect(url.searchParams.get("state")).toBe("the-state");
  const code = url.searchParams.get("code");
  if (!code) return { error: url.searchParams.get("error") };
  const grant = { grant_type: "authorization_code", code, code_verifier: verifier, redirect_uri: REDIRECT };
  return { tokens: (await token(grant)).body };
}

async function token(grant: Record<string, string>) {
  // `grant` is spread last, so a caller can override the client or resource.
  const fields = { client_id: CLIENT_ID, resource: services.origin, ...grant };
  const response = await fetch(`${services.origin}/oidc/token`, formPost(fields));
  return { status: response.status, body: await response.json() };
}

const refresh = (refresh_token: string, more = {}) =>
  token({ grant_type: "refresh_token", refresh_token, ...more });

/**
 * A body turns the request into a POST, and even `{}` counts as one. Without a body it is a GET.
 */
async function api(path: string, accessToken: string, body?: object) {
  const response = await fetch(`${services.origin}${path}`, {
    headers: { authorization: `Bearer ${accessToken}`, "content-type": "application/json" },
    ...(body && { method: "POST", body: JSON.stringify(body) }),
  });
  return {
    status: response.status,
    retryAfter: response.headers.get("retry-after"),
    body: await response.json(),
  };
}

const ADA = { name: "Ada", email: "Ada@example.com", provider: "google" };

describe("sign-in", () => {
  it("takes a person from the browser to their account", async () => {
    const { tokens } = await signIn(ADA);
    const keys = createRemoteJWKSet(new URL(`${services.origin}/oidc/jwks`));
    const { payload } = await jwtVerify(tokens.id_token, keys, {
      algorithms: ["ES384", "RS256"],
      issuer: `${services.origin}/oidc`,
      audience: CLIENT_ID,
    });
    expect(payload).toMatchObject({ nonce: "the-nonce", name: "Ada", identities: { google: {} } });

    // The first token is valid but names no organization, so the account is refused until
    // onboarding has supplied one.
    expect(await api("/me", tokens.access_token)).toMatchObject({
      status: 403,
      body: { error: "onboarding_required" },
    });
    const { body } = await api("/onboarding", tokens.access_token, {});
    expect(body).toEqual({ onboarded: true, organization_id: expect.any(String) });
    // The organization becomes part of a token only when the token request names it, hence the
    // extra refresh after onboarding.
    const organized = await refresh(tokens.refresh_token, { organization_id: body.organization_id });
    expect((await api("/me", organized.body.access_token)).body).toEqual({
      organization_id: body.organization_id,
      email: "ada@example.com",
      features: { brainstorm: true },
      onboarded: true,
      telemetry: true,
    });
    // The user belongs to another organization, so adding the claim fails and no token is issued.
    const foreign = await refresh(organized.body.refresh_token, { organization_id: "org_other" });
    expect(foreign.status).toBe(400);
  });

  it("gives a new refresh token for each one, and refuses a used one once the new one has arrived", async () => {
    const { tokens } = await signIn(ADA);
    // Call the first token A. Using it yields B, which stands for a reply that never arrived.
    const lost = await refresh(tokens.refresh_token);
    expect(lost.body.refresh_token).not.toBe(tokens.refresh_token);
    expect(lost.body.id_token).toBeTruthy();
    // A works again because B was never used. This yields C and deletes B, so B fails on the next
    // line.
    const next = await refresh(tokens.refresh_token);
    expect((await refresh(lost.body.refresh_token)).status).toBe(400);
    // Using C proves that it arrived. Only now is A marked as consumed, and D is issued.
    const latest = await refresh(next.body.refresh_token);
    expect(latest.status).toBe(200);
    // Somebody else has the old one: nobody stays signed in.
    expect((await refresh(tokens.refresh_token)).status).toBe(400);
    // Presenting the consumed A revoked the whole grant, so even the unused D has gone.
    expect((await refresh(latest.body.refresh_token)).status).toBe(400);
  });

  it("keeps people signed in over a restart, until they sign out", async () => {
    const { tokens } = await signIn(ADA);
    // The origin contains the port and is part of the issuer and the resource, so the restarted
    // services must have the same one.
    const { port } = new URL(services.origin);
    await services.close();
    await start(Number(port));
    // At first the client may still take the connection to the first one for open.
    const next = await vi.waitFor(() => refresh(tokens.refresh_token));
    expect(next.status).toBe(200);
    // Revocation names the client too, because a token can be revoked only by the client it was
    // issued to.
    const revocation = { client_id: CLIENT_ID, token: next.body.refresh_token };
    const revoked = await fetch(`${services.origin}/oidc/token/revocation`, formPost(revocation));
    expect(revoked.status).toBe(200);
    expect((await refresh(next.body.refresh_token)).status).toBe(400);
  });

  it("lets a person decline, and another one sign in from the same browser", async () => {
    const visit = openBrowser(services.origin);
    expect(await signIn({ provider: "" }, visit)).toEqual({ error: "access_denied" });
    await signIn(ADA, visit);
    const end = await visit(`/oidc/session/end?client_id=${CLIENT_ID}`);
    expect(end.text).toContain("Sign out of Mivo");
    // The sign-out form carries a value that must come back with the confirmation, so it is read
    // out of the page first.
    const [, xsrf = ""] = end.text.match(/name="xsrf" value="(\w+)"/) ?? [];
    const done = await visit("/oidc/session/end/confirm", formPost({ xsrf, logout: "yes" }));
    expect(done.text).toContain("You are signed out");
    expect((await signIn({ ...ADA, email: "bo@example.com" }, visit)).tokens.access_token).toBeTruthy();
  });
});

describe("account", () => {
  it("confirms an address with a code before the account can be used", async () => {
    // This provider creates a user whose address is unconfirmed; the others start confirmed and
    // would skip the code.
    const { tokens } = await signIn({ ...ADA, provider: "microsoft" });
    const call = (path: string, body = {}) => api(`/onboarding${path}`, tokens.access_token, body);
    expect((await call("")).body).toEqual({
      onboarded: false,
      verification_required: true,
      email: "ada@example.com",
    });
    expect((await call("/email-code")).body).toEqual({ sent: true, email: "ada@example.com" });
    // Asking again at once meets the rate limit, and the reply has to say how long to wait.
    const again = await call("/email-code");
    expect(again).toMatchObject({ status: 429, body: { error: "rate_limited" } });
    expect(Number(again.retryAfter)).toBeGreaterThan(0);
    expect(await call("/email-code/verify", { code: "nonsense" })).toMatchObject({
      status: 400,
      body: { error: "invalid_request" },
    });
    // `mails[0]` is the code that the `sendMail` callback caught. Confirming it asks for a new
    // sign-in rather than finishing onboarding, so onboarding is called once more below.
    expect((await call("/email-code/verify", { code: mails[0] })).body).toEqual({
      onboarded: false,
      reauthenticate: true,
    });
    expect((await call("")).body).toMatchObject({ onboarded: true });
  });

  it("refuses an unknown token, and whatever it is told to refuse", async () => {
    expect(await api("/me", "unknown")).toMatchObject({ status: 401, body: { error: "unauthorized" } });
    // The planned fault is looked up before authorization, so it hides the 401 of the unknown
    // token. The third call gets 401 again, which shows that the fault served one request.
    services.fail({ path: "/me", status: 426, error: "update_required" });
    expect(await api("/me", "unknown")).toMatchObject({ status: 426, body: { error: "update_required" } });
    expect((await api("/me", "unknown")).status).toBe(401);
  });
});

describe("intake", () => {
  it("keeps crash reports, minidumps and usage events readable", async () => {
    const post = (path: string, body: BodyInit, headers = {}) =>
      fetch(`${services.origin}${path}`, { method: "POST", body, headers });
    // The line break makes this a test of the declared length, 9: reading only up to the next line
    // break would keep just `two`.
    const attachment = "two\nlines";
    const envelope = [
      '{"event_id":"1"}',
      '{"type":"event"}',
      '{"message":"broken"}',
      `{"type":"attachment","length":${attachment.length}}`,
      attachment,
    ].join("\n");
    await post("/", envelope);
    const dump = new FormData();
    dump.set("sentry[release]", "mivo-desktop@1.0.0");
    dump.set("upload_file_minidump", new Blob(["MDMP"]), "a.dmp");
    await post("/minidump?sentry_key=k&sentry_project=1", dump);
    await post("/batch/", gzipSync('{"batch":[{"event":"signed_in"}]}'), { "content-encoding": "gzip" });

    // The three arrive in the order sent, as parsed content. An uploaded file is reduced to its
    // name and size, here the 4 bytes of `MDMP`.
    expect(services.received().map(({ content }) => content)).toEqual([
      {
        header: { event_id: "1" },
        items: [
          { header: { type: "event" }, payload: { message: "broken" } },
          { header: { type: "attachment", length: attachment.length }, payload: attachment },
        ],
      },
      {
        sentry_key: "k",
        sentry_project: "1",
        "sentry[release]": "mivo-desktop@1.0.0",
        upload_file_minidump: { name: "a.dmp", bytes: 4 },
      },
      { batch: [{ event: "signed_in" }] },
    ]);
  });

  it("answers only to its own address, and keeps to the person what it has received", async () => {
    const { hostname, port } = new URL(services.origin);
    // `get` sends the given Host header and the path just as written, which these odd requests
    // depend on.
    const ask = (path: string, host: string) =>
      new Promise<number | undefined>((resolve, reject) =>
        get({ hostname, port, path, headers: { host } }, (response) => {
          // Only the status matters, but the body must be drained for the response to end.
          response.resume();
          resolve(response.statusCode);
        }).on("error", reject),
      );
    expect(await ask("/__control/received", `example.com:${port}`)).toBe(403);
    expect(await ask("/__control/received", `localhost:${port}`)).toBe(200);
    // Odd targets may be refused or answered, but a status of 500 would mean that an unexpected
    // error escaped.
    for (const path of ["//", "/oidc/%00", "/%", `/avatars/${"a".repeat(5000)}`])
      expect(await ask(path, `${hostname}:${port}`), path).toBeLessThan(500);
    // The mask keeps the permission bits of group and others. Mode 0600 gives 0; 0644 would give
    // 0044 and fail.
    expect(statSync(join(folder, "received.jsonl")).mode & 0o077).toBe(0);
  });

  it("does not let a web page control it", async () => {
    const control = (headers = {}) =>
      fetch(`${services.origin}/__control/fail`, {
        method: "POST",
        body: JSON.stringify({ path: "/health", status: 503 }),
        headers,
      });
    expect((await control({ origin: "https://example.com" })).status).toBe(403);
    // Still healthy, so the refused request planned no fault. The same request without an Origin
    // header is accepted, and the next health check gets its 503.
    expect((await fetch(`${services.origin}/health`)).status).toBe(200);
    expect((await control()).status).toBe(200);
    expect((await fetch(`${services.origin}/health`)).status).toBe(503);
  });
});

it("offers an update that the desktop host takes", async () => {
  const content = new TextEncoder().encode("an installer");
  const { platform } = process;
  // Published for the platform running the test, since the updater looks for its own.
  services.publish({
    channel: "beta",
    platform,
    version: "2.0.0-beta.1",
    file: { name: "Mivo-next", content },
  });
  const updater = createUpdater({ version: "1.0.0", folder: () => folder, fetch, install: () => {} });
  const found: string[] = [];
  updater.on("update-available", (version) => found.push(version));
  // The address names the `beta` channel that was published to, while the updater's own channel
  // setting stays `latest`.
  updater.configure({ feedUrl: `${services.origin}/beta`, channel: "latest" });
  await updater.check();
  expect(found).toEqual(["2.0.0-beta.1"]);
  expect(await updater.download()).toMatchObject([{ path: join(folder, "Mivo-next") }]);
});

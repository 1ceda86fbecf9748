import { ENDPOINTS, type Endpoints } from "@mivo/shared/bridge/endpoints";
import { z } from "zod";
import type { DefinedBuild } from "../app/build-settings";
import { type ChannelIdentity, channelForVersion } from "../app/release-channel";
import { TelemetryConfigSchema } from "../telemetry/config";

// Read only when Mivo is packed for other people: nothing that a person starts looks at it.

const LOOPBACK = ["127.0.0.1", "localhost", "[::1]"];

const origin = z.string().refine((text) => {
  if (!URL.canParse(text)) return false;
  const { protocol, hostname, origin } = new URL(text);
  return origin === text && (protocol === "https:" || (protocol === "http:" && LOOPBACK.includes(hostname)));
}, "must be an https address without a path, or an http one on this computer");
const page = z.url({ protocol: /^https?$/ });
const host = z.string().regex(/^[a-z\d.-]+$/, "must be a host's name, without a port");
const digest = (length: number) => z.string().regex(new RegExp(`^[\\da-f]{${length}}$`));

/** What whoever makes a build of Mivo settles for it. */
const SettingsSchema = z.strictObject({
  maintainer: z
    .string()
    .regex(/^[^<>\n]+ <[^<>\s]+@[^<>\s]+>$/, 'must look like "Name <address@example.org>"'),
  appIdPrefix: z
    .string()
    .regex(/^[a-z][a-z\d-]*(?:\.[a-z][a-z\d-]*)+$/, "must be a reversed domain, such as org.example"),
  desktopEntryName: z.string().regex(/^[a-z][a-z-]+$/, "must have lower-case letters and hyphens only"),

  signInOrigin: origin,
  oidcClientId: z.string().regex(/^[a-z\d]{21}$/, "must have 21 lower-case letters and digits"),
  apiOrigin: origin,
  relayOrigin: origin,
  updateOrigin: origin,
  updateKey: z
    .string()
    .regex(/^MCowBQYDK2VwAyEA[\w+/]{43}=$/, "must be an Ed25519 public key in one line")
    .optional(),
  speechOrigin: origin,
  settingsSite: origin,
  crashProxy: origin,
  sentryDsn: TelemetryConfigSchema.shape.dsn.unwrap(),
  analyticsOrigin: origin,
  analyticsKey: TelemetryConfigSchema.shape.posthogKey.unwrap(),
  contactAddress: z.url({ protocol: /^(?:mailto|https)$/ }),

  relayMcp: z.string().regex(/^https:\/\/[^/]+\/mcp$/, "must be an https address with the path /mcp"),
  docsSite: z.url({ protocol: /^https$/ }),
  cursorSignInHost: host,
  antigravitySignInHost: host,
  turnHost: host,
  zapierMcpHost: host,

  homepage: page,
  webAddress: host,
  contactEmail: z.email(),

  engines: z
    .strictObject({
      scriptDigests: z.record(z.string(), z.array(digest(64))),
      antigravity: z.record(
        z.string(),
        z.strictObject({
          sha512: digest(128),
          downloadBytes: z.int().positive().optional(),
          executableBytes: z.int().positive().optional(),
        }),
      ),
    })
    .partial()
    .optional(),
});

const ReleaseSettingsSchema = SettingsSchema.refine(
  ({ updateKey, updateOrigin }) => updateKey || !updateOrigin.startsWith("https:"),
  { path: ["updateKey"], message: "must name the makers' public key" },
);

interface Release extends ChannelIdentity {
  /** Of the package, its programs and its entry in the menu. */
  readonly name: string;
  readonly maintainer: string;
  readonly appIdPrefix: string;
  /** Its owner signs all versions. A build for trying out may leave it open. */
  readonly updateKey: string | undefined;
  /** The names that the build replaces with these values. */
  readonly define: Readonly<Record<string, unknown>>;
}

/** What a version is built with; fails with a line for each setting that is wrong. */
export function describeRelease(version: string, appCommit: string, settings: unknown): Release {
  const identity = channelForVersion(version);
  const { data, error } = ReleaseSettingsSchema.safeParse(settings);
  if (!data) {
    const lines = error.issues.map(({ path, message }) => `${path.join(".") || "The settings"}: ${message}`);
    throw new Error(lines.join("\n"));
  }
  const { maintainer, updateKey, speechOrigin, homepage, webAddress, contactEmail, ...others } = data;
  const { relayMcp, docsSite, cursorSignInHost, antigravitySignInHost, turnHost, zapierMcpHost, ...build } =
    others;
  const { protocol, host } = new URL(build.updateOrigin);
  const endpoints: Endpoints = {
    relayMcp,
    docsSite,
    cursorSignInHost,
    antigravitySignInHost,
    turnHost,
    zapierMcpHost,
    // People are sent to https addresses only.
    downloadHost: protocol === "https:" ? host : ENDPOINTS.downloadHost,
  };
  // Where all is as in a run from the sources, what is downloaded later is the same as well, byte for byte.
  const hasOwnEndpoints = Object.entries(endpoints).some(([key, value]) => ENDPOINTS[key as never] !== value);
  const isEarly = identity.channel !== "stable";
  return {
    ...identity,
    name: isEarly ? `${build.desktopEntryName}-${identity.channel}` : build.desktopEntryName,
    maintainer,
    appIdPrefix: build.appIdPrefix,
    updateKey,
    define: {
      MIVO_BUILD: {
        ...build,
        speech: { standIn: speechOrigin },
        windowsStore: false,
        beta: isEarly,
        appCommit,
      } satisfies DefinedBuild,
      ...(hasOwnEndpoints && { MIVO_ENDPOINTS: endpoints }),
      "import.meta.env.VITE_MIVO_HOMEPAGE_URL": homepage,
      "import.meta.env.VITE_MIVO_WEB_ADDRESS": webAddress,
      "import.meta.env.VITE_MIVO_CONTACT_EMAIL": contactEmail,
    },
  };
}

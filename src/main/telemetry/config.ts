import { z } from "zod";

/** By what the makers' services tell this product from others. */
export const PRODUCT_TAG = "mivo";

/** Names a project of the crash-report service: its public key and its number. */
export const DSN = /^https:\/\/([A-Za-z0-9]+)@[A-Za-z0-9.-]+\/(\d+)$/;

/** What a build and the system under it say about reports. */
export const TelemetryConfigSchema = z.strictObject({
  /** Without one there are no crash reports. */
  dsn: z.string().regex(DSN).optional(),
  /** Without one there are no usage analytics. */
  posthogKey: z
    .string()
    .regex(/^phc_[A-Za-z0-9]{8,100}$/)
    .optional(),
  version: z.string().regex(/^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.+-]+)?$/),
  dist: z
    .string()
    .regex(/^[A-Za-z0-9-]{1,128}$/)
    .optional(),
  platform: z.enum(["win32", "darwin", "linux"]),
  arch: z.enum(["x64", "arm64"]),
  beta: z.boolean().default(true),
  alpha: z.boolean().optional(),
  appCommit: z.string().max(64).default("unknown"),
  /** Reports write "~" for it. */
  home: z.string().default(""),
  environment: z.enum(["development", "beta", "production"]).default("production"),
  timeZone: z
    .string()
    .regex(/^[A-Za-z0-9_+/-]{1,64}$/)
    .nullable()
    .catch(null),
  systemLocale: z
    .string()
    .regex(/^[A-Za-z]{2,8}(?:[-_][A-Za-z0-9]{1,8}){0,4}$/)
    .nullable()
    .catch(null),
});
export type TelemetryConfig = z.infer<typeof TelemetryConfigSchema>;

export const releaseOf = ({ version }: Pick<TelemetryConfig, "version">): string => `mivo-desktop@${version}`;

/** What everything that leaves says of the build that it comes from. */
export const buildTags = ({
  version,
  platform,
  arch,
}: Pick<TelemetryConfig, "version" | "platform" | "arch">) => ({
  product: PRODUCT_TAG,
  surface: "desktop",
  app_version: version,
  os: platform,
  arch,
  schema_version: 1,
});

/** Who is signed in, and whether their organisation lets reports out. */
export const LaunchContextSchema = z.strictObject({
  verifiedUserId: z.string().regex(/^[A-Za-z0-9_-]{1,128}$/),
  telemetry: z.boolean(),
});
export type LaunchContext = z.infer<typeof LaunchContextSchema>;

/** Who would send a problem report. */
export interface Reporter {
  readonly id: string;
  readonly email: string;
  readonly org: string;
  readonly name: string | null;
}

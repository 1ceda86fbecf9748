import { z } from "zod";

// One look at everything that the application depends on. All objects are strict.

const ShortTextSchema = z.string().max(1024).nullable();
const MillisecondsSchema = z.number().min(0).nullable();

export const ServiceProbeSchema = z.strictObject({
  /** The service said that it is well. One that answers otherwise still has a latency. */
  reachable: z.boolean(),
  latency_ms: MillisecondsSchema,
});
export type ServiceProbe = z.infer<typeof ServiceProbeSchema>;

const EngineHealthSchema = z.strictObject({
  id: z.string(),
  /** null wherever the Runtime could not say. */
  installed: z.boolean().nullable(),
  version: ShortTextSchema,
  signed_in: z.boolean().nullable(),
  health: z.enum(["healthy", "unhealthy", "unknown"]),
});
export type EngineHealth = z.infer<typeof EngineHealthSchema>;

export const HealthSnapshotSchema = z.strictObject({
  computer: z.strictObject({
    mivo_version: ShortTextSchema,
    channel: z.enum(["stable", "alpha", "beta"]),
    os: ShortTextSchema,
    architecture: ShortTextSchema,
    runtime: z.strictObject({
      version: ShortTextSchema,
      connected: z.boolean(),
      daemon_uptime_ms: MillisecondsSchema,
    }),
    cua_driver: z.strictObject({ location: ShortTextSchema, version: ShortTextSchema, ready: z.boolean() }),
  }),
  services: z.strictObject({
    platform: ServiceProbeSchema,
    relay: ServiceProbeSchema,
    sentry_tunnel: ServiceProbeSchema,
    browser_relay_state: z.string().nullable(),
  }),
  engines: z.array(EngineHealthSchema),
});
export type HealthSnapshot = z.infer<typeof HealthSnapshotSchema>;

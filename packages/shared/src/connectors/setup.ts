import { z } from "zod";

// How the Runtime reports the preparation of a local connector package. All objects here are strict.

const SetupFailureCauseSchema = z.discriminatedUnion("kind", [
  /** The network refused these hosts. */
  z.strictObject({ kind: z.literal("blocked"), hosts: z.array(z.string()).nonempty() }),
  /** The proxy wants credentials. */
  z.strictObject({ kind: z.literal("proxy_auth") }),
  /** A certificate was not trusted. */
  z.strictObject({ kind: z.literal("certificate") }),
  z.strictObject({ kind: z.literal("offline") }),
  z.strictObject({ kind: z.literal("other") }),
]);
export type SetupFailureCause = z.infer<typeof SetupFailureCauseSchema>;

export const SetupFailureSchema = z.strictObject({
  cause: SetupFailureCauseSchema,
  diagnostic: z.string().optional(),
});
export type SetupFailure = z.infer<typeof SetupFailureSchema>;

export const RegistrySetupStatusSchema = z.discriminatedUnion("state", [
  z.strictObject({
    state: z.literal("downloading"),
    downloaded_bytes: z.number().nonnegative().optional(),
    total_bytes: z.number().positive().optional(),
  }),
  z.strictObject({ state: z.literal("installing") }),
  z.strictObject({ state: z.literal("ready") }),
  z.strictObject({ state: z.literal("setup_failed"), failure: SetupFailureSchema }),
]);
export type RegistrySetupStatus = z.infer<typeof RegistrySetupStatusSchema>;

export const isSetupBusy = (setup: RegistrySetupStatus | null | undefined): boolean =>
  setup?.state === "downloading" || setup?.state === "installing";

/** What a chat waits for while a connector's package runtime is being prepared. */
export const ConnectorChatSetup = z.strictObject({
  runtime: z.enum(["node", "uv"]),
  state: z.enum(["setting_up", "failed", "setup_failed"]),
  failure: SetupFailureSchema.optional(),
});
export type ConnectorChatSetup = z.infer<typeof ConnectorChatSetup>;

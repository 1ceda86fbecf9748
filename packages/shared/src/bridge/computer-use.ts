import { z } from "zod";
import { LOCALES } from "../i18n/locales";
import { MacPermissionSchema } from "../records/product-fields";
import { SessionIdSchema } from "../runtime/protocol/ids";

// Computer use and the macOS permissions it needs, between the page and the main process. All objects
// here are strict.

export const MacPermissionsRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("status") }),
  z.strictObject({ action: z.literal("request"), permission: MacPermissionSchema }),
  z.strictObject({ action: z.literal("settings"), permission: MacPermissionSchema }),
  z.strictObject({ action: z.literal("review") }),
  z.strictObject({ action: z.literal("restart") }),
]);
export type MacPermissionsRequest = z.infer<typeof MacPermissionsRequestSchema>;

/** `restart` means that a granted permission takes effect only after a restart of Mivo. */
const ComputerPermissions = z.strictObject({
  accessibility: z.boolean(),
  screenRecording: z.boolean(),
  restart: z.boolean(),
});

export const MacPermissionsStatusSchema = z.strictObject({
  notifications: z.enum(["not-determined", "granted", "denied", "unknown"]),
  microphone: z.enum(["not-determined", "granted", "denied", "restricted", "unknown"]),
  computer: ComputerPermissions.nullable(),
});
export type MacPermissionsStatus = z.infer<typeof MacPermissionsStatusSchema>;

export const ComputerUsePermissionStateSchema = z.discriminatedUnion("kind", [
  ComputerPermissions.extend({ kind: z.literal("macos") }),
  z.strictObject({ kind: z.literal("other") }),
]);
export type ComputerUsePermissionState = z.infer<typeof ComputerUsePermissionStateSchema>;

export const ComputerUseRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("prepare"), locale: z.enum(LOCALES) }),
  z.strictObject({ action: z.literal("remember"), sessionId: SessionIdSchema }),
  z.strictObject({ action: z.literal("notice") }),
  z.strictObject({ action: z.literal("browsers") }),
  z.strictObject({ action: z.literal("removeBrowser"), key: z.string().min(1) }),
  z.strictObject({ action: z.literal("permissions") }),
  z.strictObject({ action: z.literal("restart") }),
]);
export type ComputerUseRequest = z.infer<typeof ComputerUseRequestSchema>;

/** The browsers that coworkers may drive. */
export const RememberedBrowsersSchema = z.strictObject({
  browsers: z.array(z.strictObject({ key: z.string().min(1), name: z.string().min(1) })),
});
export type RememberedBrowsers = z.infer<typeof RememberedBrowsersSchema>;

import { z } from "zod";
import { LOCALES } from "../i18n/locales";

/** The outside AI apps, in the order in which every list of them stands. */
export const ENGINE_IDS = [
  "claude",
  "codex",
  "copilot",
  "cursor",
  "opencode",
  "antigravity",
  "vibe",
] as const;
export const EngineIdSchema = z.enum(ENGINE_IDS);
export type EngineId = z.infer<typeof EngineIdSchema>;

/** The macOS permissions that the application asks for. */
export const MacPermissionSchema = z.enum([
  "notifications",
  "microphone",
  "accessibility",
  "screenRecording",
]);
export type MacPermission = z.infer<typeof MacPermissionSchema>;

/** The locales in which embedded views can be described. */
export const ViewLocaleSchema = z.enum(LOCALES);

/** Whether the page that sends a message can show embedded views. */
export const ClientViewCapabilitySchema = z.strictObject({
  available: z.boolean(),
  locale: ViewLocaleSchema,
});
export type ClientViewCapability = z.infer<typeof ClientViewCapabilitySchema>;

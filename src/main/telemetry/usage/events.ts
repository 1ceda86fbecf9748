import { CATALOGUE_KEY } from "@mivo/shared/i18n/locales";
import {
  ANALYTICS_ENGINE_NAMES,
  type MomentRequest,
  USAGE_KINDS,
  type UsageKind,
} from "@mivo/shared/usage/contract";
import { z } from "zod";

// What the product analytics hear. No event can carry a text that a person wrote.

const CountSchema = z.int().min(0).max(1_000_000).optional();
const EngineNamesSchema = z.array(z.enum(Object.values(ANALYTICS_ENGINE_NAMES))).max(8);

/** How much the person has of what. */
export const InstallCountsSchema = z.object({
  engines_installed: EngineNamesSchema,
  engines_logged_in: EngineNamesSchema,
  sessions: CountSchema,
  projects: CountSchema,
  agents: CountSchema,
  routines: CountSchema,
  skills: CountSchema,
  hard_limits: CountSchema,
});
export type InstallCounts = z.infer<typeof InstallCountsSchema>;

export const UsageKeySchema = z.string().max(120).regex(CATALOGUE_KEY);
export const UsageValueSchema = z.string().regex(/^[a-z0-9][a-z0-9_-]{0,31}$/);

/** Counted by the day, and sent as counts. */
export type CountedEvent =
  | {
      readonly event: "feature_used";
      readonly kind: UsageKind;
      readonly feature: string;
      readonly value?: string | null | undefined;
    }
  | { readonly event: "error_shown"; readonly error: string };

type PlainEvent =
  | { readonly event: "app_started" | "signed_in" }
  | { readonly event: "telemetry_preference_changed"; readonly state: "on" | "off" }
  | ({ readonly event: "install_snapshot" } & InstallCounts)
  /** A moment of the person's first steps, with its fields. */
  | { readonly event: MomentRequest["name"]; readonly [field: string]: unknown };

export type UsageEvent = CountedEvent | PlainEvent;

export const isCounted = (event: UsageEvent): event is CountedEvent =>
  event.event === "feature_used" || event.event === "error_shown";

export function momentEvent({ type: _, name, ...fields }: MomentRequest): UsageEvent {
  const engine = "engine" in fields && { engine: ANALYTICS_ENGINE_NAMES[fields.engine] };
  return { event: name, ...fields, ...engine };
}

export const BUCKET_KINDS = [...USAGE_KINDS, "error"] as const;

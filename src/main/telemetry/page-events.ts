import type { Event } from "@sentry/core";
import { z } from "zod";
import { buildTags, type TelemetryConfig } from "./config";
import { EVENT_PLATFORM } from "./event-reports";

const RecordSchema = z.record(z.string(), z.unknown());

/** An event of the page's crash-report client, as far as it may say anything. */
const PageEventSchema = z.object({
  level: z.enum(["fatal", "error", "warning"]),
  message: z.string().optional(),
  exception: z.object({ values: z.array(RecordSchema).max(50) }).optional(),
  fingerprint: z.array(z.string()).max(20).optional(),
  tags: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])).optional(),
  contexts: z.record(z.string(), RecordSchema).optional(),
  breadcrumbs: z.array(RecordSchema).max(200).optional(),
  extra: RecordSchema.optional(),
  debug_meta: RecordSchema.optional(),
});

/** Completes what the page reports; nothing for a value that is no event. */
export function readPageEvent(value: unknown, config: TelemetryConfig): Event | undefined {
  const event = PageEventSchema.safeParse(value).data;
  if (!event) return undefined;
  // The service reads the inner parts leniently, and every text in them is scrubbed before it leaves.
  return {
    ...event,
    platform: EVENT_PLATFORM,
    tags: { ...event.tags, ...buildTags(config), process: "renderer" },
  } as Event;
}

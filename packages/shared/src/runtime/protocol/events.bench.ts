import { bench, describe } from "vitest";
import { z } from "zod";
import { SAMPLE_EVENTS } from "./sample-events";

// The page reads most events, and its security policy forbids the code that zod would generate for speed.
z.config({ jitless: true });
const { SessionEventSchema } = await import("./events");

const history = Array.from({ length: 1000 }, (_, index) => SAMPLE_EVENTS[index % SAMPLE_EVENTS.length]);
const json = JSON.stringify(history);
const events: readonly unknown[] = JSON.parse(json);

describe("a thousand session events", () => {
  bench("check", () => {
    for (const event of events) SessionEventSchema.safeParse(event);
  });
  bench("JSON.parse", () => {
    JSON.parse(json);
  });
});

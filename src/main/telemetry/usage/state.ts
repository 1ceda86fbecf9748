import { z } from "zod";
import { BUCKET_KINDS, type CountedEvent, type UsageEvent, UsageKeySchema, UsageValueSchema } from "./events";

// What the day file of the usage counts says, and the rules that it follows. Days are those of UTC.

const EVENTS_A_DAY = 60;
const ROLLED_A_DAY = 50;
const BUCKETS_A_DAY = 500;
const TRACES_A_DAY = 200;
const TRACE_CONSENT_MS = 259_200_000;
const TRACE_CONSENT_VERSION = "2026-12-16.1";

const NumberSchema = z.int().min(0).max(1_000_000_000);
const TimeSchema = z.int().positive();

/** What the settings site asks of everybody: a share of the people, and events that are not wanted. */
export const RemoteSettingSchema = z.object({
  sample: z.number().min(0).max(1),
  off: z.array(z.string().max(64)).max(64),
});
type RemoteSetting = z.infer<typeof RemoteSettingSchema>;

const UsageBucketSchema = z.strictObject({
  kind: z.enum(BUCKET_KINDS),
  feature: UsageKeySchema,
  count: z.int().min(1).max(1_000_000_000),
  first_seen_hour: z.int().min(0).max(23),
  /** The option that was chosen last. */
  value: UsageValueSchema.optional(),
});
type UsageBucket = z.infer<typeof UsageBucketSchema>;

export const UsageStateSchema = z.strictObject({
  version: z.literal(1),
  day: z.iso.date(),
  sent: NumberSchema,
  /** Those of the events sent that told a day's counts. */
  rolled: NumberSchema,
  /** What the budget held back since the last install snapshot. */
  dropped: NumberSchema,
  snapshot_day: z.iso.date().nullable(),
  remote: RemoteSettingSchema.nullable(),
  /** null: for as long as this is an alpha build. */
  tracing_until: TimeSchema.nullish(),
  consented_at: TimeSchema.optional(),
  consent_version: z
    .string()
    .max(32)
    .regex(/^\d{4}-\d{2}-\d{2}\.\d+$/)
    .optional(),
  /** What the person chose when the alpha build asked them, once. */
  alpha_choice: z.enum(["stay", "move"]).optional(),
  trace_counter: z.strictObject({ day: z.iso.date(), sent: z.int().min(0).max(TRACES_A_DAY) }).optional(),
  buckets: z.array(UsageBucketSchema).max(BUCKETS_A_DAY).readonly(),
});
export type UsageState = Readonly<z.infer<typeof UsageStateSchema>>;
export type AlphaChoice = NonNullable<UsageState["alpha_choice"]>;

export const dayOf = (date: Date): string => date.toISOString().slice(0, 10);

const EMPTY_DAY = { sent: 0, rolled: 0, buckets: [] };

export const newUsageState = (day: string): UsageState => ({
  version: 1,
  day,
  dropped: 0,
  snapshot_day: null,
  remote: null,
  ...EMPTY_DAY,
});

/** The next day, on which only the counts start anew. */
export const nextUsageDay = (state: UsageState, day: string): UsageState => ({ ...state, ...EMPTY_DAY, day });

export function countUse(state: UsageState, event: CountedEvent, hour: number): UsageState {
  const { kind, feature, value } =
    event.event === "error_shown"
      ? { kind: "error" as const, feature: event.error, value: undefined }
      : event;
  const shown = UsageValueSchema.safeParse(value).data;
  const isSame = (bucket: UsageBucket) => bucket.kind === kind && bucket.feature === feature;
  const index = state.buckets.findIndex(isSame);
  const known = state.buckets[index];
  if (!known && state.buckets.length >= BUCKETS_A_DAY) return state;
  const bucket = {
    ...(known ?? { kind, feature, first_seen_hour: hour }),
    count: (known?.count ?? 0) + 1,
    ...(shown !== undefined && { value: shown }),
  };
  return { ...state, buckets: known ? state.buckets.with(index, bucket) : [...state.buckets, bucket] };
}

/** The event that tells a day's count of one thing. */
export function rolledEvent({ kind, feature, count, first_seen_hour, value }: UsageBucket, day: string) {
  if (kind === "error") return { event: "error_shown", error: feature, count, day } as const;
  const hour = { first_seen_hour, day, ...(value !== undefined && { value }) };
  return { event: "feature_used", kind, feature, count, ...hour } as const;
}

/** Takes one event out of the day's budget, or counts it as held back. */
export function spend(
  state: UsageState,
  isRolled: boolean,
): { readonly state: UsageState; readonly sends: boolean } {
  const isSpent = state.sent >= EVENTS_A_DAY || (isRolled && state.rolled >= ROLLED_A_DAY);
  if (isSpent) return { state: { ...state, dropped: state.dropped + 1 }, sends: false };
  return {
    state: { ...state, sent: state.sent + 1, rolled: state.rolled + (isRolled ? 1 : 0) },
    sends: true,
  };
}

const IMPORTANT: ReadonlySet<UsageEvent["event"]> = new Set([
  "signed_in",
  "onboarding_milestone",
  "proposal_settled",
  "engine_limit_reached",
  "telemetry_preference_changed",
]);

export function isWanted(remote: RemoteSetting | null, event: UsageEvent["event"], userId: string): boolean {
  if (!remote) return true;
  return !remote.off.includes(event) && (IMPORTANT.has(event) || usageSampleHash(userId) < remote.sample);
}

/** A person's place between 0 and 1, always the same: FNV-1a, mixed once more as MurmurHash3 does. */
export function usageSampleHash(text: string): number {
  let hash = 2_166_136_261;
  for (const byte of Buffer.from(text)) hash = Math.imul(hash ^ byte, 16_777_619);
  hash = Math.imul(hash ^ (hash >>> 16), 2_246_822_507);
  hash = Math.imul(hash ^ (hash >>> 13), 3_266_489_909);
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
}

// Consent to performance traces

/** The person's yes to traces, as long as it holds. */
export interface TraceConsent {
  readonly tracing_until: number | null;
  readonly consented_at?: number | undefined;
  readonly consent_version?: string | undefined;
}

export function liveTraceConsent(state: UsageState, now: number, isAlpha: boolean): TraceConsent | undefined {
  const { tracing_until, consented_at, consent_version } = state;
  if (tracing_until === undefined) return undefined;
  const isLive = tracing_until === null ? isAlpha : tracing_until > now;
  return isLive ? { tracing_until, consented_at, consent_version } : undefined;
}

export function withoutTraceConsent(state: UsageState): UsageState {
  const { tracing_until: _, consented_at: __, consent_version: ___, ...rest } = state;
  return rest;
}

export function withTraceConsent(state: UsageState, now: number, isAlpha: boolean): UsageState {
  const isOpenEnded = isAlpha && state.alpha_choice !== undefined;
  return {
    ...state,
    tracing_until: isOpenEnded ? null : now + TRACE_CONSENT_MS,
    consented_at: now,
    consent_version: TRACE_CONSENT_VERSION,
  };
}

/** The count with one more trace of today, or none when there may be no more. */
export function nextTraceCount(state: UsageState, today: string): UsageState["trace_counter"] {
  const { remote, trace_counter: counter } = state;
  const sent = counter?.day === today ? counter.sent : 0;
  const mayTrace = !remote?.off.includes("performance_traces") && sent < TRACES_A_DAY;
  return mayTrace ? { day: today, sent: sent + 1 } : undefined;
}

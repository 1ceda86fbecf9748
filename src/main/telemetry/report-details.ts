import { z } from "zod";

// Details that a report may carry from one site only, so that nothing else slips out with them.

const Count = z.int().min(0).max(0x7fffffff);

/** Reads the detail of a site's timeout reports; anything that is not exactly it is left out. */
function timeoutDetail<Shape extends z.ZodRawShape>(site: string, shape: Shape) {
  const schema = z.strictObject(shape);
  return (reportSite: unknown, failureKind: unknown, detail: unknown) =>
    reportSite === site && failureKind === "timeout" ? schema.safeParse(detail).data : undefined;
}

export const proxyPublishTimeoutDetail = timeoutDetail("main.proxy.publish", {
  refresh_trigger: z.enum(["resume", "unlock", "poll", "other"]),
  power_epoch: Count,
  post_start_ms: Count.optional(),
  deadline_fire_ms: Count.optional(),
  last_ack_ms: Count.optional(),
});

export const proxyResolveTimeoutDetail = timeoutDetail("main.proxy.resolve", {
  refresh_trigger: z.enum(["startup", "resume", "unlock", "poll", "retry", "other"]),
  arm_power_epoch: Count,
  fire_power_epoch: Count,
  lookup_start_ms: Count,
  deadline_fire_ms: Count,
  started_awake: z.boolean(),
  pending_lookups: Count,
  since_resume_ms: Count.optional(),
  since_last_success_ms: Count.optional(),
  deadline_source: z.enum(["timer", "resolver"]),
});

export const startTimeTimeoutDetail = timeoutDetail("main.process.start-time", {
  pid_role: z.enum(["desktop", "recorded_desktop", "other"]),
});

/** Exit codes as any system tells them: signed or unsigned, null for a process that a signal ended. */
const ExitCode = z.int().min(-0x80000000).max(0xffffffff).nullable();
const StartupExitCodes = z.tuple([ExitCode, ExitCode, ExitCode]);

/** How the Runtime's first three starts in a row ended. */
export const startupExitCodesDetail = (reportSite: unknown, codes: unknown) =>
  reportSite === "main.runtime.open" ? StartupExitCodes.safeParse(codes).data : undefined;

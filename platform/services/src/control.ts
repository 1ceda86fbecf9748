import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import { Refusal, type Route, type ServiceReply } from "./http";
import type { Received } from "./reports";
import type { State } from "./state";

// How a test or a person makes the services refuse, wait or know somebody otherwise.

const FaultSchema = z.strictObject({
  /** The path of the requests that are affected, the sign-in's included. */
  path: z.string(),
  /** Without one the request is only delayed. */
  status: z.int().min(400).max(599).optional(),
  error: z.string().default("unknown"),
  retry_after: z.string().optional(),
  delay_ms: z.int().min(0).default(0),
  /** How many requests are affected. */
  times: z.int().min(1).default(1),
});
type Fault = z.input<typeof FaultSchema>;

const UserChangeSchema = z.strictObject({
  email: z.string(),
  telemetry: z.boolean().optional(),
  brainstorm: z.boolean().optional(),
  emailConfirmed: z.boolean().optional(),
  organizationId: z.string().nullable().optional(),
});
type UserChange = z.infer<typeof UserChangeSchema>;

const SettingsSchema = z.strictObject({
  /** How long an access token is good for. */
  access_token_seconds: z.int().min(1).optional(),
  /** What the settings site answers at /version.json. */
  version_json: z.record(z.string(), z.unknown()).optional(),
  /** How fast a person's connection is; without it as fast as this computer. */
  bytes_per_second: z.int().min(1).nullable().optional(),
});
export type Settings = z.infer<typeof SettingsSchema>;

export function createControl(state: State, received: () => readonly Received[]) {
  let faults: { left: number; readonly fault: z.infer<typeof FaultSchema> }[] = [];
  let settings: Required<Settings> = {
    access_token_seconds: 3600,
    version_json: {},
    bytes_per_second: null,
  };

  const control = {
    /** Makes the next requests for a path fail or wait. */
    fail(given: Fault) {
      const fault = FaultSchema.parse(given);
      faults.push({ left: fault.times, fault });
    },
    changeUser({ email, ...changes }: UserChange) {
      const user = Object.values(state.users).find((known) => known.email === email);
      if (!user) throw new Refusal(404, "unknown");
      state.users[user.id] = { ...user, ...changes };
      state.save();
    },
    set(changes: Settings) {
      settings = { ...settings, ...changes };
    },
  };

  const command = <Input>(schema: z.ZodType<Input>, run: (input: Input) => void): Route["handle"] =>
    async function handle(request) {
      // A web page must not reach in here; it always says where it comes from.
      if (request.headers.origin) throw new Refusal(403, "forbidden");
      const { data, error } = schema.safeParse(await request.json());
      if (data === undefined) return { status: 400, body: { error: error?.message } };
      run(data);
      return {};
    };

  const routes: readonly Route[] = [
    { method: "POST", path: "/__control/fail", handle: command(FaultSchema, control.fail) },
    { method: "POST", path: "/__control/user", handle: command(UserChangeSchema, control.changeUser) },
    { method: "POST", path: "/__control/settings", handle: command(SettingsSchema, control.set) },
    { method: "GET", path: "/__control/received", handle: () => ({ body: received() }) },
  ];

  return {
    ...control,
    routes,
    settings: () => settings,
    /** The refusal that is set for a request, after the delay that is set for it. */
    async faultFor(path: string): Promise<ServiceReply | null> {
      const found = faults.find(({ fault }) => fault.path === path);
      if (!found) return null;
      found.left--;
      faults = faults.filter(({ left }) => left > 0);
      const { status, error, retry_after, delay_ms } = found.fault;
      await sleep(delay_ms);
      if (status === undefined) return null;
      return { status, body: { error }, headers: retry_after ? { "retry-after": retry_after } : {} };
    },
  };
}

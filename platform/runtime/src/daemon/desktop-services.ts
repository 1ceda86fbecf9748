import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import {
  ComputerUseHostSchema,
  type PrivateEndpointAddress,
  PrivateEndpointAddressSchema,
} from "@mivo/shared/runtime/private-endpoint";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";

const SystemProxySchema = z.strictObject({ pac: z.string() });

const PresenceSchema = z.object({
  epoch: z.string().min(1),
  sequence: z.int(),
  owner: z.object({ organization_id: z.string(), user_id: z.string() }).nullable(),
  foreground: z.boolean(),
  runtime_started_at: z.iso.datetime(),
});
export type DesktopPresence = z.infer<typeof PresenceSchema>;

/** What the application's main process has told of itself since this Runtime started. */
export interface DesktopServices {
  /** The system's proxy for the makers' services, as a proxy auto-configuration result. */
  readonly systemProxy: string;
  readonly presence: DesktopPresence | null;
  readonly modelMetadataHost: PrivateEndpointAddress | null;
  readonly computerUseHost: z.infer<typeof ComputerUseHostSchema>["computer_use"] | null;
  /** Whose scheduled tasks may run on this computer. */
  readonly scheduleAccount: RecordOwner | null;
  /** How the person's computer writes dates and numbers. */
  readonly systemLocale: string | null;
  /** Takes in what comes by a tool. */
  tell(news: Partial<Pick<DesktopServices, "scheduleAccount" | "systemLocale">>): void;
}

/** Answers a request to an `/app/...` address with an HTTP status. */
type DesktopMessageHandler = (path: string, body: unknown) => number;

const AccountSchema = z.object({ user_id: z.string().min(1), organization_id: z.string().min(1) });

/** The account that the application left for a Runtime that starts before it or without it. */
function readScheduleAccount(directory: string): RecordOwner | null {
  try {
    const text = readFileSync(join(directory, "desktop-schedule-account.json"), "utf8");
    return AccountSchema.safeParse(parseJson(text)).data ?? null;
  } catch {
    return null;
  }
}

export function createDesktopServices(directory: string, startedAt: string, systemProxy: string) {
  const told: { -readonly [Name in keyof DesktopServices]: DesktopServices[Name] } = {
    systemProxy,
    presence: null,
    modelMetadataHost: null,
    computerUseHost: null,
    scheduleAccount: readScheduleAccount(directory),
    systemLocale: null,
    tell: (news) => void Object.assign(told, news),
  };

  function takePresence(next: DesktopPresence): number {
    const last = told.presence;
    // Meant for an earlier Runtime, or overtaken by a later message on its way.
    if (next.runtime_started_at !== startedAt) return 409;
    if (last?.epoch === next.epoch && last.sequence >= next.sequence) return 409;
    told.presence = next;
    return 204;
  }

  const takes = <Body>(schema: z.ZodType<Body>, take: (body: Body) => number | undefined) => {
    return (body: unknown): number => {
      const read = schema.safeParse(body);
      return read.success ? (take(read.data) ?? 204) : 400;
    };
  };
  const handlers: Readonly<Record<string, (body: unknown) => number>> = {
    "/app/system-proxy": takes(SystemProxySchema, ({ pac }) => {
      told.systemProxy = pac;
      return undefined;
    }),
    "/app/desktop-presence": takes(PresenceSchema, takePresence),
    "/app/model-metadata-host": takes(PrivateEndpointAddressSchema, (host) => {
      told.modelMetadataHost = host;
      return undefined;
    }),
    "/app/computer-use-host": takes(ComputerUseHostSchema, ({ computer_use }) => {
      told.computerUseHost = computer_use;
      return undefined;
    }),
  };
  const handle: DesktopMessageHandler = (path, body) => handlers[path]?.(body) ?? 404;
  return { services: told as DesktopServices, handle };
}

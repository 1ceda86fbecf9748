import { z } from "zod";
import { StoredSessionModeSchema } from "../runtime/protocol/enums";
import { recordSchema } from "./envelope";
import { EngineIdSchema } from "./product-fields";

const StoredSettingsSchema = recordSchema(
  {
    notifications: z.boolean(),
    /** The AI apps that the person chose; null for every one there is. */
    engines: z.array(EngineIdSchema).nullish(),
    start_at_login: z.boolean().default(false),
    /** Null breaks the line in the phone layout and sends elsewhere. */
    enter_key: z.enum(["newline", "send"]).nullable().default(null),
    display_density: z.enum(["comfortable", "compact"]).default("comfortable"),
    trusted_roots: z.array(z.string()).default([]),
    /** When the person last signed in to an AI app through the application. */
    signed_in_at: z.record(z.string(), z.number()).default({}),
    /** The mode of chats that have none of their own. */
    default_mode: StoredSessionModeSchema.optional(),
    /** What earlier versions had in place of a default mode. */
    act_without_asking: z.boolean().optional(),
    /** Work that an AI app's usage limit stopped goes on by itself when the limit resets. */
    continue_after_limits: z.boolean().default(true),
  },
  ["level", "offered_start_at_login"],
);

export const SettingsSchema = StoredSettingsSchema.transform(({ act_without_asking, ...settings }) => ({
  ...settings,
  engines: settings.engines ?? null,
  default_mode: settings.default_mode ?? (act_without_asking ? "yolo" : "auto"),
}));
export type Settings = z.infer<typeof SettingsSchema>;

/** What counts while no settings record exists. */
export const DEFAULT_SETTINGS: Settings = SettingsSchema.parse({
  version: 1,
  organization_id: null,
  user_id: null,
  notifications: true,
});

const FieldsSchema = z.looseObject({ version: z.literal(1) });

/**
 * The settings that count. A newer version may have written more than this one knows: the person's other choices hold
 * all the same. Such a record is for reading alone, since the rest would be lost if this version wrote it.
 */
export function readSettings(value: unknown): Settings | null {
  const { data, error } = SettingsSchema.safeParse(value);
  if (data) return data;
  const fields = FieldsSchema.safeParse(value).data;
  if (!fields) return null;
  const unknown = error.issues.flatMap(({ path, ...issue }) =>
    path.length === 0 && issue.code === "unrecognized_keys" ? issue.keys.map((name) => [name]) : [path],
  );
  const known = Object.entries(fields).flatMap(([name, value]) => {
    const places = unknown.filter(([field]) => field === name).map(([, place]) => place);
    if (places.length === 0) return [[name, value]];
    // A list keeps its other entries: without a list of AI apps, coworkers could use every one.
    const isList = Array.isArray(value) && !places.includes(undefined);
    return isList ? [[name, value.filter((_, index) => !places.includes(index))]] : [];
  });
  return SettingsSchema.safeParse({ ...DEFAULT_SETTINGS, ...Object.fromEntries(known) }).data ?? null;
}

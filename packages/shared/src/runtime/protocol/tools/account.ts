import { z } from "zod";
import { defineTools, type ToolInput } from "./define";

const account = () => z.strictObject({ user_id: z.string().min(1), organization_id: z.string().min(1) });

export const accountTools = defineTools({
  local_account: {
    input: () =>
      z.object({
        action: z.discriminatedUnion("kind", [
          z.strictObject({ kind: z.literal("read") }),
          z.strictObject({
            kind: z.literal("select"),
            account: account().nullable(),
            if_version: z.int().min(0),
          }),
          z.strictObject({
            kind: z.literal("folders"),
            account: account(),
            /** "open" for folders to look at, "work" for those that coworkers may work in. */
            projection: z.enum(["open", "work"]),
          }),
        ]),
      }),
    output: () =>
      z.strictObject({
        result: z.union([
          z.strictObject({ version: z.int().min(0), account: account().nullable() }),
          z.strictObject({ folders: z.array(z.string().min(1)) }),
        ]),
      }),
  },
  schedule_account: {
    input: () => z.object({ account: account().nullable() }),
    output: () => z.object({ ok: z.literal(true) }),
  },
  app_machine_policy: {
    account: {
      input: () =>
        z.object({
          account: z
            .object({
              /** Key of the account's settings record. */
              scope: z.string().max(256),
              /** Whether the account could not be confirmed, so that the stored one counts. */
              offline: z.boolean(),
            })
            .nullable(),
        }),
      output: () => z.strictObject({ reloaded: z.boolean() }),
    },
    refresh: { input: () => z.object({}), output: () => z.strictObject({ reloaded: z.boolean() }) },
  },
  app_system_locale: {
    input: () => z.object({ system_locale: z.string().min(2).max(64) }),
    output: () => z.strictObject({}),
  },
});

/** The account whose settings say what coworkers may do on this computer. */
export type PolicyAccount = NonNullable<ToolInput<typeof accountTools.app_machine_policy.account>["account"]>;

import { z } from "zod";
import { HarnessAccountResultSchema, HarnessMembershipResultSchema } from "../../../engines/account";
import { HarnessUsagePageSchema } from "../../../engines/usage";
import { defineTools } from "./define";
import { AppScopeSchema } from "./scope";

const ofAccount = () =>
  z.object({
    app_scope: AppScopeSchema,
    harness: z.string().min(1),
    /** Chosen by the caller; each further call about the same sign-in or removal repeats it. */
    operation_id: z.uuid().optional(),
  });

const account = { input: ofAccount, output: () => HarnessAccountResultSchema };
const membership = { input: ofAccount, output: () => HarnessMembershipResultSchema };

const ProviderId = z.string().min(1).max(256);

/** Somebody whose models OpenCode can use with the person's key. */
const provider = () => z.strictObject({ id: ProviderId, name: z.string(), key_set: z.boolean() });
export type OpenCodeProvider = Readonly<z.infer<ReturnType<typeof provider>>>;

/** The person's accounts at AI apps, and what they have left there. */
export const harnessAccountTools = defineTools({
  /** A sign-in is prepared, done by the main process, and finished; "cancel" ends one that was not finished. */
  app_harness_account: { read: account, prepare: account, finish: account, cancel: account },
  /** Which AI apps belong to the person's Mivo account. */
  app_harness_membership: { add: membership, remove: membership },
  app_harness_usage: {
    input: () =>
      z.object({
        harness: z.string().min(1),
        /** `next_cursor` of the page before. */
        cursor: z.string().max(256).optional(),
        app_scope: AppScopeSchema.optional(),
      }),
    output: () => HarnessUsagePageSchema,
    accountScope: "selection",
  },
  opencode_providers_list: {
    input: () => z.object({}),
    output: () => z.strictObject({ providers: z.array(provider()) }),
  },
  opencode_provider_set: {
    /** Without a key the provider's key is removed. */
    input: () => z.object({ provider: ProviderId, key: z.string().trim().min(1).max(4096).nullable() }),
    output: () => z.strictObject({}),
  },
});

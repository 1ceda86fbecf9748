import { z } from "zod";
import { CopilotIdentityCheckSchema } from "../runtime/protocol/enums";

// Whose account of an AI app works for the person, and whether the app belongs to their own Mivo account.

/** One line without anything invisible in it. */
const Label = z.string().regex(/^[^\p{C}\p{Zl}\p{Zp}]{1,256}$/u);

/** Who an AI app works for: a personal account, a provider's key, or a provider that tells no more. */
export const HarnessIdentitySchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("account"), label: Label, provider: Label.optional() }),
  z.strictObject({ kind: z.literal("api_key"), provider: Label, label: Label }),
  z.strictObject({ kind: z.literal("provider"), label: Label }),
]);
export type HarnessIdentity = z.infer<typeof HarnessIdentitySchema>;

/** What `app_harness_account` answers. */
export const HarnessAccountResultSchema = z.strictObject({
  /** The app may start its sign-in now. */
  ready: z.boolean().optional(),
  /** Sessions of the app are still at work. */
  waiting: z.literal("active_turns").optional(),
  /** Names the sign-in from here on. */
  operation_id: z.uuid().optional(),
  /** Whether somebody else is signed in than before; null when that can't be told. */
  changed: z.boolean().nullable().optional(),
  identity: HarnessIdentitySchema.nullable().optional(),
  /** Somebody signed in, and nobody can tell who. */
  status: z.literal("unverified").optional(),
  identity_check: CopilotIdentityCheckSchema.optional(),
});
export type HarnessAccountResult = z.infer<typeof HarnessAccountResultSchema>;

/** What `app_harness_membership` answers. */
export const HarnessMembershipResultSchema = z.strictObject({
  /** "removing": work of the app is ending. */
  status: z.enum(["added", "removed", "removing"]),
  affected_scopes: z.array(z.string()).optional(),
  affected_harnesses: z.array(z.string()).optional(),
  /** What became of the app's own sign-in. */
  login: z
    .discriminatedUnion("status", [
      z.strictObject({ status: z.enum(["deleted", "absent"]) }),
      z.strictObject({
        status: z.literal("login_kept"),
        reason: z.enum([
          "used_by_others",
          "unqualified_store",
          "work_unconfirmed",
          "readiness_unconfirmed",
          "mutation_failed",
        ]),
      }),
    ])
    .optional(),
});
export type HarnessMembershipResult = z.infer<typeof HarnessMembershipResultSchema>;

import { z } from "zod";
import { IdSchema, recordSchema } from "./envelope";
import { MacPermissionSchema } from "./product-fields";

export const FIRST_RUN_STEPS = [
  "signIn",
  "aiApps",
  "permissions",
  "startChat",
  "firstProject",
  "firstCoworker",
  "done",
] as const;
export type FirstRunStep = (typeof FIRST_RUN_STEPS)[number];

/** What a new person reaches, each counted once. */
export const OnboardingMilestoneSchema = z.enum([
  "ai_apps_done",
  "mivo_chat_opened",
  "mivo_first_reply",
  "first_message_sent",
  "first_proposal_shown",
  "first_proposal_approved",
  "first_handover_started",
]);
export type OnboardingMilestone = z.infer<typeof OnboardingMilestoneSchema>;

/** The milestones and proposal cards already counted. */
export const OnboardingUsageSchema = z.strictObject({
  /** From when the times of the milestones are counted. */
  signed_in_at: z.int().nonnegative(),
  milestones: z.array(OnboardingMilestoneSchema),
  /** A chat's id, a colon and the key of its card. */
  settled_cards: z.array(z.string()),
});

/** How far the person got through the first steps. */
export const FirstRunSchema = recordSchema({
  onboarding_usage: OnboardingUsageSchema.optional(),
  mac_notifications_requested: z.literal(true).optional(),
  /** The permissions that the person has been asked for. */
  mac_permission_attempts: z.array(MacPermissionSchema).optional(),
  /** Earlier versions had a step "aboutYou" where the AI apps are now chosen. */
  step: z
    .enum([...FIRST_RUN_STEPS, "aboutYou"])
    .transform((step): FirstRunStep => (step === "aboutYou" ? "aiApps" : step)),
  first_project_id: IdSchema.optional(),
  first_coworker_id: IdSchema.optional(),
});
export type FirstRun = z.infer<typeof FirstRunSchema>;

/** What counts while no first-run record exists. */
export const DEFAULT_FIRST_RUN: FirstRun = {
  version: 1,
  organization_id: null,
  user_id: null,
  step: "signIn",
};

import { z } from "zod";
import { CATALOGUE_KEY } from "../i18n/locales";
import { OnboardingMilestoneSchema } from "../records/first-run";
import { type EngineId, EngineIdSchema } from "../records/product-fields";
import { ActivityListSchema } from "../report/activity";

// What is counted about the use of the application. Nothing here can carry a text that a person wrote: a
// feature or an error is the message key of its label, a value a short word.

export const USAGE_KINDS = ["screen", "action", "setting"] as const;
export type UsageKind = (typeof USAGE_KINDS)[number];

export const FeatureKeySchema = z.string().max(120).regex(CATALOGUE_KEY);

export const UsageRequestSchema = z.strictObject({
  type: z.literal("usage"),
  kind: z.enum(USAGE_KINDS),
  feature: FeatureKeySchema,
  /** The option chosen of a setting. */
  value: z
    .string()
    .regex(/^[a-z0-9][a-z0-9_-]{0,31}$/)
    .optional(),
  activity: ActivityListSchema.optional(),
});

/** An error notice was shown, by the message key of its title. */
export const ErrorShownRequestSchema = z.strictObject({
  type: z.literal("error_shown"),
  error: FeatureKeySchema,
});

const CountSchema = z.int().min(0).max(1_000_000);
/** Plain: undeclared fields are dropped. */
const CountsSchema = z.object({ proposed: CountSchema, approved: CountSchema, removed: CountSchema });

const ProposalMilestoneSchema = OnboardingMilestoneSchema.extract([
  "first_proposal_shown",
  "first_proposal_approved",
]);

const moment = <const Name extends string>(name: Name) =>
  z.strictObject({ type: z.literal("moment"), name: z.literal(name) });

const Milestone = moment("onboarding_milestone").extend({ seconds_since_signed_in: z.int().min(0) });

/** The few moments of a person's first steps that are counted. */
export const MomentRequestSchema = z.discriminatedUnion("name", [
  z.discriminatedUnion("milestone", [
    Milestone.extend({ milestone: OnboardingMilestoneSchema.exclude(ProposalMilestoneSchema.options) }),
    /** `turns_before`: the messages that the person had sent in that chat before. */
    Milestone.extend({ milestone: ProposalMilestoneSchema, turns_before: CountSchema }),
  ]),
  moment("proposal_settled").extend({
    outcome: z.enum(["approved", "partly_failed", "dismissed"]),
    project: CountsSchema,
    teammate: CountsSchema,
    teammate_change: CountsSchema,
    task: CountsSchema,
  }),
  moment("engine_limit_reached").extend({ engine: EngineIdSchema }),
]);
export type MomentRequest = z.infer<typeof MomentRequestSchema>;

/** The names under which the counts know the AI apps. */
export const ANALYTICS_ENGINE_NAMES: Readonly<Record<EngineId, string>> = {
  claude: "Claude Code",
  codex: "Codex",
  copilot: "GitHub Copilot",
  cursor: "Cursor",
  opencode: "OpenCode",
  antigravity: "Antigravity",
  vibe: "Mistral Vibe",
};

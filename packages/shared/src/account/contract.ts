import { z } from "zod";
import { OPEN_PAGES, RETURN_TARGETS } from "./links";

/** The error codes of the account service. */
export const AccountErrorCodeSchema = z.enum([
  "email_required",
  "onboarding_required",
  "unauthorized",
  "forbidden",
  "unavailable",
  "rate_limited",
  "invalid_request",
  "update_required",
  "unknown",
]);
export type AccountErrorCode = z.infer<typeof AccountErrorCodeSchema>;

export const BrainstormOptIn = z.object({ brainstorm: z.literal(true) });

/** `brainstorm` switches voice calls and dictation on; only an exact yes counts. */
const FeaturesSchema = z
  .unknown()
  .transform((features) => ({ brainstorm: BrainstormOptIn.safeParse(features).success }));

export const AccountSchema = z.object({
  user_id: z.string().min(1),
  organization_id: z.string().min(1),
  email: z.email(),
  features: FeaturesSchema.optional(),
});
export type Account = z.infer<typeof AccountSchema>;

/** The account without its features, for when the service could not confirm them. */
export function withoutAccountFeatures(account: Account | null): Account | null {
  if (account?.features === undefined) return account;
  const { features: _, ...rest } = account;
  return rest;
}

/** What the account service answers to `GET /me`. */
export const MeSchema = AccountSchema.omit({ user_id: true }).extend({
  onboarded: z.literal(true),
  telemetry: z.boolean(),
});
export type Me = z.infer<typeof MeSchema>;

/** What `POST /onboarding` answers after a browser sign-in: all set, confirm an address, or sign in again. */
export const OnboardingSchema = z.union([
  z.object({ onboarded: z.literal(true), organization_id: z.string().min(1) }),
  z.object({ onboarded: z.literal(false), verification_required: z.literal(true), email: z.email() }),
  z.object({ onboarded: z.literal(false), reauthenticate: z.literal(true) }),
]);

/** The confirmation of an e-mail address during onboarding. */
export const EmailLinkSchema = z.discriminatedUnion("phase", [
  z.object({ phase: z.literal("required"), email: z.email() }),
  z.object({ phase: z.literal("sent"), email: z.email() }),
  z.object({ phase: z.literal("verified"), email: z.email().nullable() }),
]);
export type EmailLink = z.infer<typeof EmailLinkSchema>;

/** What `POST /onboarding/email-code` answers. */
export const EmailSentSchema = z.object({ sent: z.literal(true), email: z.email() });

/** What `POST /onboarding/email-code/verify` answers. */
export const EmailVerifiedSchema = z.object({ onboarded: z.literal(false), reauthenticate: z.literal(true) });

/** The identity providers of a sign-in. */
export const PROVIDERS = ["google", "github", "microsoft"] as const;
export type SignInProvider = (typeof PROVIDERS)[number];

export const SIGN_IN_PROVIDER_NAMES: Readonly<Record<SignInProvider, string>> = {
  google: "Google",
  github: "GitHub",
  microsoft: "Microsoft",
};

const PICTURE_DATA_URL = /^data:image\/(?:png|jpeg|gif|webp);base64,[A-Za-z0-9+/=]+$/;

/** What the page shows of the signed-in person. */
export const ProfileSchema = z.object({
  name: z.string().trim().min(1).max(256).nullable(),
  picture: z.string().regex(PICTURE_DATA_URL).nullable(),
  provider: z.enum(PROVIDERS).nullable(),
});
export type Profile = z.infer<typeof ProfileSchema>;

export const AccountRequestSchema = z.discriminatedUnion("op", [
  z.strictObject({ op: z.literal("read") }),
  z.strictObject({ op: z.literal("signIn") }),
  z.strictObject({ op: z.literal("sendEmailCode") }),
  z.strictObject({ op: z.literal("verifyEmailCode"), code: z.string().min(1) }),
  z.strictObject({ op: z.literal("leaveEmailCode") }),
  /** Ends a browser sign-in that is waiting. */
  z.strictObject({ op: z.literal("cancel") }),
  /** Opens the sign-in page of a waiting sign-in again. */
  z.strictObject({ op: z.literal("reopen") }),
  z.strictObject({ op: z.literal("signOut") }),
  /** Opens the page where the person reaches us. */
  z.strictObject({ op: z.literal("contact") }),
]);
export type AccountRequest = z.infer<typeof AccountRequestSchema>;

export const AccountReplySchema = z.discriminatedUnion("ok", [
  z.object({
    ok: z.literal(true),
    account: AccountSchema.nullable(),
    /** The service could not be reached, so this is the stored account. */
    offline: z.boolean(),
    profile: ProfileSchema.optional(),
    emailLink: EmailLinkSchema.optional(),
    /** Somebody was signed in, and this computer could not keep that until now. */
    lost: z.literal(true).optional(),
    /** When a further e-mail code can be asked for (milliseconds since the epoch). */
    retryAt: z.number().optional(),
  }),
  z.object({
    ok: z.literal(false),
    error: z.enum([
      "invalid",
      "failed",
      "email_required",
      "secure_storage",
      "signed_out",
      "invalid_request",
      "rate_limited",
      "update_required",
    ]),
    /** Before this time (milliseconds since the epoch) the same e-mail code request should not be repeated. */
    retryAt: z.number().optional(),
  }),
]);
export type AccountReply = z.infer<typeof AccountReplySchema>;

export const AccountEventSchema = z.discriminatedUnion("event", [
  /** The browser shows the sign-in page. */
  z.strictObject({ event: z.literal("opened") }),
  /** The system has no browser that could: the person has to take the address to one. */
  z.strictObject({ event: z.literal("unopened"), address: z.url() }),
  /** The account's credentials ran out. */
  z.strictObject({ event: z.literal("expired") }),
  /** The Runtime read its AI apps anew. */
  z.strictObject({ event: z.literal("engines") }),
  /** The folders granted to the Runtime changed. */
  z.strictObject({ event: z.literal("roots") }),
  z.strictObject({ event: z.literal("returned"), to: z.enum(RETURN_TARGETS) }),
  z.strictObject({ event: z.literal("open"), page: z.enum(OPEN_PAGES) }),
]);
export type AccountEvent = z.infer<typeof AccountEventSchema>;

/** An account still loading after this long is shown as signed out. */
export const ACCOUNT_LOADING_LIMIT_MS = 5000;

/** The account service answered with a body that is no JSON. */
export class AccountJsonError extends Error {
  override readonly name = "AccountJsonError";
  readonly status: number;

  constructor(status: number) {
    super("Account JSON decoding failed");
    this.status = status;
  }
}

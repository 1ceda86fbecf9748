/*
 * Feeds small samples to the account schemas to fix what they accept, drop and refuse. Valid base
 * objects are spread into the cases, so each refused profile differs from a good one in a single
 * field.
 */
import { expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import {
  AccountEventSchema,
  AccountReplySchema,
  AccountRequestSchema,
  AccountSchema,
  MeSchema,
  OnboardingSchema,
  ProfileSchema,
  withoutAccountFeatures,
} from "./contract";

const account = { user_id: "u", organization_id: "o", email: "mia@example.org" };
const profile = { name: "Mia", picture: "data:image/png;base64,AA==", provider: "github" };
/**
 * Verified is the one phase that allows a null address.
 */
const emailLink = { phase: "verified", email: null };

// Requests and events are strict objects and refuse unknown fields; replies drop them, so a
// service may add fields without breaking the app.
it.each([
  ["request", AccountRequestSchema, { op: "read" }, "refused"],
  ["event", AccountEventSchema, { event: "open", page: "settings" }, "refused"],
  ["reply", AccountReplySchema, { ok: true, account, offline: false, profile, emailLink }, "dropped"],
  ["failure", AccountReplySchema, { ok: false, error: "failed" }, "dropped"],
  ["service reply", MeSchema, { ...account, onboarded: true, telemetry: false }, "dropped"],
  ["onboarding", OnboardingSchema, { onboarded: false, reauthenticate: true }, "dropped"],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fate) => {
  // Collapsing the fates into a set demands the same fate throughout the sample, nested objects
  // included.
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set([fate]));
});

// Anything but a literal true reads as false and does not fail the account; the additional key
// vanishes because the transform builds a new object.
it.each([
  [{ brainstorm: true, more: 1 }, true],
  [{ brainstorm: "yes" }, false],
  [null, false],
  ["brainstorm", false],
])("reads the features %j as brainstorm: %s", (features, brainstorm) => {
  expect(AccountSchema.parse({ ...account, features }).features).toEqual({ brainstorm });
});

it("keeps an account without features without them", () => {
  const read = AccountSchema.parse(account);
  // The strict comparison also rejects a features key that is present but undefined.
  expect(read).toStrictEqual(account);
  // With nothing to remove, the same object comes back, not a copy.
  expect(withoutAccountFeatures(read)).toBe(read);
  expect(withoutAccountFeatures({ ...read, features: { brainstorm: true } })).toStrictEqual(account);
});

// Blanks fail because the name is trimmed before its minimum length is checked; pictures must be
// base64 data URLs of the listed raster types.
it.each([
  ["a name of blanks", { name: "   " }],
  ["a picture that can hold a script", { picture: "data:image/svg+xml;base64,AA==" }],
  ["a picture from elsewhere", { picture: "https://example.org/mia.png" }],
])("refuses a profile with %s", (_name, change) => {
  expect(ProfileSchema.safeParse({ ...profile, ...change }).success).toBe(false);
});

it("takes the request to reach us, and no empty e-mail code", () => {
  expect(AccountRequestSchema.safeParse({ op: "contact" }).success).toBe(true);
  expect(AccountRequestSchema.safeParse({ op: "verifyEmailCode", code: "" }).success).toBe(false);
});

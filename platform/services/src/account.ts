/*
 * Answers the account requests: who is signed in, proving an email address with a six-digit code,
 * and finishing setup. Each handler first turns the request into a user through authorize; changes
 * replace that user's record in the shared state and are saved at once. Pending codes live in a
 * map beside the routes, one per user, and are gone when the process ends. Setup runs in order:
 * ask for a code, verify it, then post to /onboarding, which gives the user the organization that
 * /me insists on.
 */
import { randomInt } from "node:crypto";
import { z } from "zod";
import type { Authorize } from "./authorize";
import { Refusal, type Route } from "./http";
import type { State, User } from "./state";

const CODE_LIFE_MS = 10 * 60_000;
/** Between two codes for one person. */
const CODE_PAUSE_MS = 30_000;
const CODE_TRIES = 5;

interface EmailCode {
  readonly code: string;
  readonly sentAt: number;
  readonly triesLeft: number;
}

interface AccountOptions {
  readonly state: State;
  readonly authorize: Authorize;
  /** Stands for the post: shows a code to the person who tries Mivo. */
  sendMail(email: string, code: string): void;
}

const CodeSchema = z.object({ code: z.string() });

/** The account API: who is signed in, and setting an account up. */
export function accountRoutes({ state, authorize, sendMail }: AccountOptions): readonly Route[] {
  const codes = new Map<string, EmailCode>();

  const change = (user: User, changes: Partial<User>) => {
    state.users[user.id] = { ...user, ...changes };
    state.save();
  };

  // Rounds up to whole seconds and never goes below 1: 12,400 ms left gives "13", a moment already
  // past gives "1".
  const retryAfter = (untilMs: number) => ({
    "retry-after": String(Math.max(1, Math.ceil((untilMs - Date.now()) / 1000))),
  });
  const tooMany = (untilMs: number) => new Refusal(429, "rate_limited", retryAfter(untilMs));

  return [
    {
      method: "GET",
      path: "/me",
      async handle(request) {
        const { organizationId, email, telemetry, brainstorm } = await authorize(request);
        if (organizationId === null) throw new Refusal(403, "onboarding_required");
        return {
          body: {
            organization_id: organizationId,
            email,
            features: { brainstorm },
            onboarded: true,
            telemetry,
          },
        };
      },
    },
    {
      method: "POST",
      path: "/onboarding",
      async handle(request) {
        const user = await authorize(request);
        if (!user.emailConfirmed)
          return { body: { onboarded: false, verification_required: true, email: user.email } };
        // The organization id is built from the user's own id and kept, so posting again gives the
        // same answer and writes nothing.
        const organizationId = user.organizationId ?? `org_${user.id}`;
        if (user.organizationId === null) change(user, { organizationId });
        return { body: { onboarded: true, organization_id: organizationId } };
      },
    },
    {
      method: "POST",
      path: "/onboarding/email-code",
      async handle(request) {
        const { id, email } = await authorize(request);
        const last = codes.get(id);
        if (last && Date.now() < last.sentAt + CODE_PAUSE_MS) throw tooMany(last.sentAt + CODE_PAUSE_MS);
        // The upper bound is exclusive, so codes run from 000000 to 999999; the number 42 becomes
        // "000042".
        const code = String(randomInt(1_000_000)).padStart(6, "0");
        // Replaces the earlier code, which stops working, and starts again with all the tries.
        codes.set(id, { code, sentAt: Date.now(), triesLeft: CODE_TRIES });
        sendMail(email, code);
        return { headers: retryAfter(Date.now() + CODE_PAUSE_MS), body: { sent: true, email } };
      },
    },
    {
      method: "POST",
      path: "/onboarding/email-code/verify",
      async handle(request) {
        const user = await authorize(request);
        const { data } = CodeSchema.safeParse(await request.json());
        const sent = codes.get(user.id);
        if (!data || !sent || Date.now() > sent.sentAt + CODE_LIFE_MS)
          throw new Refusal(400, "invalid_request");
        if (sent.triesLeft === 0) throw tooMany(sent.sentAt + CODE_LIFE_MS);
        if (data.code.trim() !== sent.code) {
          // Five wrong answers take triesLeft from 5 to 0; after that even the right code gets a
          // 429.
          codes.set(user.id, { ...sent, triesLeft: sent.triesLeft - 1 });
          throw new Refusal(400, "invalid_request");
        }
        // Removed on success, so a code confirms an address only once.
        codes.delete(user.id);
        change(user, { emailConfirmed: true });
        return { body: { onboarded: false, reauthenticate: true } };
      },
    },
  ];
}

import { createHash, randomBytes } from "node:crypto";
import { RuntimePresenceSchema } from "@mivo/shared/relay/presence";
import type { Authorize } from "./authorize";
import { Refusal, type Route, type ServiceRequest } from "./http";
import type { State } from "./state";

const PresentSchema = RuntimePresenceSchema.omit({ last_seen_at: true });

const digestOf = (token: string) => createHash("sha256").update(token).digest("hex");

/** The relay as far as signing in needs it: which computer's Runtime stands for an account. */
export function relayRoutes(state: State, authorize: Authorize): readonly Route[] {
  const { runtimes } = state;
  /** The one that signed in last. */
  const holderOf = (userId: string) =>
    Object.entries(runtimes).findLast(([, runtime]) => runtime.userId === userId);

  const findCaller = ({ headers }: ServiceRequest) => {
    const digest = digestOf(headers.authorization?.replace(/^Bearer /, "") ?? "");
    const runtime = runtimes[digest];
    if (!runtime) throw new Refusal(401, "unauthorized");
    return { digest, ...runtime };
  };

  return [
    {
      method: "GET",
      path: "/relay/runtime",
      async handle(request) {
        const { id } = await authorize(request);
        return { body: { runtime: holderOf(id)?.[1].presence ?? null } };
      },
    },
    {
      method: "POST",
      path: "/relay/runtime",
      async handle(request) {
        const { id: userId } = await authorize(request);
        const { data } = PresentSchema.safeParse(await request.json());
        if (!data) throw new Refusal(400, "invalid_request");
        for (const [digest, { presence, ...earlier }] of Object.entries(runtimes))
          if (earlier.userId === userId && presence.runtime_id === data.runtime_id) delete runtimes[digest];
        const token = randomBytes(32).toString("base64url");
        const presence = { ...data, last_seen_at: new Date().toISOString() };
        runtimes[digestOf(token)] = { userId, presence };
        state.save();
        return { body: { token } };
      },
    },
    {
      method: "GET",
      path: "/relay/runtime/self",
      handle(request) {
        const { digest, userId } = findCaller(request);
        return { body: { replaced: holderOf(userId)?.[0] !== digest } };
      },
    },
    {
      method: "DELETE",
      path: "/relay/runtime/self",
      handle(request) {
        delete runtimes[findCaller(request).digest];
        state.save();
        return {};
      },
    },
  ];
}

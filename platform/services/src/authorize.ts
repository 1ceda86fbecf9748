/*
 * Turns the bearer token of a request into the user's current record in the state. A malformed
 * header, a token without an owner and an owner without a record all end in the same 401.
 */
import { Refusal, type ServiceRequest } from "./http";
import type { SignIn } from "./sign-in";
import type { State, User } from "./state";

/** Whose token a request carries; refuses one without a good token. */
export type Authorize = (request: ServiceRequest) => Promise<User>;

export const createAuthorize =
  (state: State, ownerOf: SignIn["ownerOf"]): Authorize =>
  async ({ headers }) => {
    const [, token = ""] = headers.authorization?.match(/^Bearer (\S+)$/) ?? [];
    const owner = token && (await ownerOf(token));
    const user = owner && state.users[owner.userId];
    if (!user) throw new Refusal(401, "unauthorized");
    return user;
  };

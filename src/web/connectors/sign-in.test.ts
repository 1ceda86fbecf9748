/*
 * Checks how runConnectorSignIn ends and which requests it makes on the way. Each case scripts the
 * service's replies through fakes, and the run returns the outcome together with the calls in
 * order, so a missing cancel or a needless removal fails the test just as a wrong outcome does.
 */
import type { ConnectorSignInRequest } from "@mivo/shared/connectors/store";
import { expect, it } from "vitest";
import { runConnectorSignIn } from "./sign-in";

const URL = "https://mail.example/sign-in";
const pending = { state: "pending", authorization_url: URL } as const;
const refused = { state: "refused", reason: "public_client_unsupported" } as const;
const signedIn = { state: "signed_in" } as const;

/** Signs in to a connector that is added for it; "stop" is the person who gives up. */
async function run(
  start: typeof pending | typeof refused | typeof signedIn | null,
  statuses: readonly ("pending" | "signed_in" | "signed_out" | "stop")[] = [],
  more: { readonly canOpen?: boolean; readonly canRemove?: boolean; readonly entry?: string } = {},
) {
  const steps: string[] = [];
  const stop = new AbortController();
  // A copy, because replies are taken off its front as they are used.
  const rest = [...statuses];
  const outcome = await runConnectorSignIn<string>({
    connector: more.entry ? { entry: more.entry } : { create: async () => "new" },
    async signIn(_, kind: ConnectorSignInRequest["kind"]) {
      steps.push(kind);
      if (kind === "start") return start;
      // Also reached for "cancel", whose reply the run ignores. An empty script gives null.
      const state = rest.shift();
      return state && state !== "stop" ? { state } : null;
    },
    async remove() {
      steps.push("remove");
      return more.canRemove ?? true;
    },
    open: () => more.canOpen ?? true,
    async wait() {
      // Aborts during the wait, before "stop" could be asked for as a status. With "pending",
      // "stop" the first wait passes, one status is read, and the second wait aborts: "start
      // status cancel remove".
      if (rest[0] === "stop") stop.abort();
    },
    signal: stop.signal,
  });
  return { outcome, steps: steps.join(" ") };
}

// The runs start while this table is built; the test body only awaits their results. They share no
// state, so their overlap does no harm.
it.each([
  [
    "saves it once the service says so",
    run(pending, ["pending", "signed_in"]),
    { state: "saved", entry: "new" },
    "start status status",
  ],
  ["needs no browser where one is signed in", run(signedIn), { state: "saved", entry: "new" }, "start"],
  [
    "takes back what was added",
    run(pending, ["signed_out"]),
    { state: "failed" },
    "start status cancel remove",
  ],
  [
    "stops when the person does",
    run(pending, ["pending", "stop"]),
    { state: "cancelled" },
    "start status cancel remove",
  ],
  [
    "fails where the browser stays shut",
    run(pending, [], { canOpen: false }),
    { state: "failed" },
    "start cancel remove",
  ],
  [
    "tells why a service refused",
    run(refused),
    { state: "failed", reason: refused.reason },
    "start cancel remove",
  ],
  [
    "tells what it could not take back",
    run(null, [], { canRemove: false }),
    { state: "remove_failed", entry: "new" },
    "start cancel remove",
  ],
  ["leaves a connector that was there", run(null, [], { entry: "old" }), { state: "failed" }, "start cancel"],
])("%s", async (_name, running, outcome, steps) => {
  expect(await running).toEqual({ outcome, steps });
});

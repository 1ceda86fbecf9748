import { lacksAdapter } from "@mivo/shared/engines/adapter";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import type { Harness, RoutingCandidate, RoutingReason } from "@mivo/shared/runtime/protocol/harness";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import type { Harnesses } from "./harnesses";
import type { Probe } from "./probe";
import type { Probes } from "./probes";

interface RoutingPorts {
  readonly membership: RuntimeContext["membership"];
  readonly probes: Pick<Probes, "ask" | "hasAnswered" | "latest">;
  idOf(harness: string): EngineId;
  describe(id: EngineId, probe: Probe): Harness;
}

/** What an AI app itself tells as soon as it is to work. */
const TOLD_AT_WORK: ReadonlySet<string> = new Set<RoutingReason>(["unhealthy", "not_logged_in"]);

/** Finds the AI app for a new session. */
export const createRouting =
  ({ membership, probes, idOf, describe }: RoutingPorts): Harnesses["route"] =>
  async ({ harness, among = ENGINE_IDS, requires, scope, isPatient = false }) => {
    const named = harness === null ? null : idOf(harness);
    const ids = named === null ? among.map(idOf) : [named];
    const earlier = ids.filter(probes.hasAnswered);

    async function look(probe: (id: EngineId) => Promise<Probe>) {
      const found = await Promise.all(
        ids.map(async (id) => {
          const own = describe(id, await probe(id));
          return scope === undefined ? own : membership.describe(scope, own);
        }),
      );
      const candidates = found.map(({ id, capabilities, routing_reason }): RoutingCandidate => {
        const isAble = requires.every((capability) => capabilities.includes(capability));
        const reason = routing_reason === "eligible" && !isAble ? "missing_capability" : routing_reason;
        return { id, eligible: reason === "eligible", reason };
      });
      return { found, candidates, chosen: candidates.find(({ eligible }) => eligible) };
    }

    // Nobody waits for a broken app while another one can work.
    const known = await look(probes.latest);
    const { found, candidates, chosen } = known.chosen
      ? known
      : await look((id) => (earlier.includes(id) ? probes.ask(id) : probes.latest(id)));
    if (chosen) return { harness: chosen.id, reason: named === null ? "eligible" : "explicit", candidates };
    const reason = named === null ? null : candidates[0]?.reason;
    // A used-up quota does not keep a chat from starting: its first message waits.
    if (named !== null && reason && (reason === "rate_limited" || (isPatient && TOLD_AT_WORK.has(reason))))
      return { harness: named, reason: "explicit", candidates };
    if (reason === "not_installed")
      refuse("harness_not_installed", "The AI app is not installed", {
        harness,
        ...(lacksAdapter(found[0]) && { reason: "no_adapter" }),
      });
    if (reason === "not_logged_in") refuse("login_required", "The AI app needs a login", { harness });
    return refuse("no_harness_available", "No AI app is available", { candidates });
  };

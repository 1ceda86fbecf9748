import type { TurnMarkers } from "./messages";
import type { PeerConnection } from "./packages";

const STAGES = ["started", "ended", "first_mic_pcm", "first_reply_queued", "first_reply_sent"] as const;
type Stage = (typeof STAGES)[number];

/** Notes when what happened in each turn of a call, on this program's clock. */
export function createTurnLog() {
  const turns = new Map<string, Map<Stage, number>>();
  let current: string | null = null;

  const note = (id: string | null, stage: Stage) => {
    const stages = turns.get(id ?? "");
    if (stages && !stages.has(stage)) stages.set(stage, performance.now());
  };
  return {
    begin(id: string): void {
      current = id;
      turns.set(id, new Map());
      note(id, "started");
    },
    heard: () => note(current, "first_mic_pcm"),
    queued: (id: string) => note(id, "first_reply_queued"),
    sent: (id: string | null) => note(id, "first_reply_sent"),
    /** Gives the times of a turn that is over; null for one that never began. */
    end(id: string): Readonly<Record<Stage, number | null>> | null {
      note(id, "ended");
      const stages = turns.get(id);
      turns.delete(id);
      if (!stages) return null;
      return Object.fromEntries(STAGES.map((stage) => [stage, stages.get(stage) ?? null])) as Record<
        Stage,
        number | null
      >;
    },
    open: () => [...turns.keys()],
  };
}

export const NO_MARKERS: TurnMarkers = { false_stop: false, clipped_start: false };

/** How the connection does, as far as both ends have told. */
export async function connectionStats(peer: PeerConnection) {
  const reports = [...(await peer.getStats()).values()];
  const find = (type: string) => reports.find((report) => report.type === type) ?? {};
  const [inbound, remote, pair] = ["inbound-rtp", "remote-inbound-rtp", "candidate-pair"].map(find);
  const amount = (value: unknown, factor = 1) =>
    typeof value === "number" && value >= 0 ? value * factor : null;
  const lost = amount(inbound?.packetsLost) ?? 0;
  const received = amount(inbound?.packetsReceived) ?? 0;
  return {
    rtt_ms: amount(remote?.roundTripTime, 1000) ?? amount(pair?.currentRoundTripTime, 1000),
    jitter_ms: amount(inbound?.jitter, 1000),
    ingress_loss_fraction: received > 0 ? lost / (lost + received) : null,
    egress_loss_fraction: amount(remote?.fractionLost),
    mic_packets_lost: Math.trunc(lost),
  };
}

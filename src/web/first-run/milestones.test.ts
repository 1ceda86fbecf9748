/*
 * Checks when a card of proposals counts as settled and with what outcome. Each case builds a chat
 * with one card, computes the progress from it and compares the moments. It then computes again
 * from the progress just returned, which must yield no moments and leave that progress as it was.
 */
import { ChatSchema } from "@mivo/shared/records/chat";
import { DEFAULT_FIRST_RUN } from "@mivo/shared/records/first-run";
import type { ProposalEntries } from "@mivo/shared/records/onboarding-proposals";
import { MomentRequestSchema } from "@mivo/shared/usage/contract";
import { expect, it } from "vitest";
import { computeOnboardingProgress } from "./milestones";

type Status = ProposalEntries[string]["status"];
const session = "ses_01890a5d-ac96-774b-bcce-b302099a8051";

/** A project and a teammate, proposed on one card. */
const chatWith = (project: Status | undefined, teammate: Status | undefined, isDismissed = false) =>
  ChatSchema.parse({
    version: 1,
    organization_id: "acme",
    user_id: "mia",
    coworker_id: "mivo",
    title: "Seeds",
    session_ids: [session],
    active_session_id: session,
    pending_continuation: null,
    project_id: null,
    folder: "/garden",
    archived: false,
    onboarding_proposals: [
      {
        session_id: session,
        turn: 3,
        proposals: [
          { kind: "project", proposal_id: "garden", name: "Garden" },
          { kind: "teammate", proposal_id: "bo", name: "Bo", instructions: "Water it" },
        ],
      },
    ],
    onboarding_apply: {
      ...(project && { garden: { id: "a", status: project } }),
      ...(teammate && { bo: { id: "b", status: teammate } }),
    },
    ...(isDismissed && { onboarding_dismissed: [`${session}:3`] }),
  });

// A removed proposal does not spoil an approved one, while a failed one does. `undefined` means no
// entry at all, which counts as still open, so no outcome is expected. The last row shows that a
// dismissal settles a card even with open proposals.
it.each<[...card: Parameters<typeof chatWith>, outcome: string | null]>([
  ["applied", "applied", false, "approved"],
  ["applied", "removed", false, "approved"],
  ["applied", "failed", false, "partly_failed"],
  ["removed", "removed", false, "dismissed"],
  ["applied", "reserved", false, null],
  ["applied", undefined, false, null],
  ["reserved", undefined, true, "dismissed"],
])("counts a card of a %s project and a %s teammate once (dismissed: %s) as %s", (...given) => {
  const [project, teammate, isDismissed, outcome] = given;
  const state = {
    chats: [{ id: "chat", value: chatWith(project, teammate, isDismissed) }],
    // With no session events, the card's moment is the only one expected.
    events: () => [],
    signedInAt: 5,
    now: 7,
  };
  const { events, progress } = computeOnboardingProgress({ ...state, firstRun: DEFAULT_FIRST_RUN });
  // The array has to match in length too, so an extra moment fails the test. Parsing first checks
  // each moment against the request schema.
  expect(events.map((event) => MomentRequestSchema.parse({ type: "moment", ...event }))).toMatchObject(
    outcome === null ? [] : [{ outcome, project: { proposed: 1 }, task: { proposed: 0 } }],
  );
  // This is the guard against counting twice: the card's key is now in the progress.
  expect(computeOnboardingProgress({ ...state, firstRun: progress })).toEqual({ events: [], progress });
});

import { proposalTools } from "@mivo/shared/runtime/protocol/tools/proposals";
import { type NewProposal, stageProposal } from "../proposals/stage";
import { refuse } from "../refusal";
import { serveTools, type ToolCall } from "./tool";

/** What the person can say yes to; a coworker can only put it on the card. */
async function stage({ context, session }: ToolCall, proposal: NewProposal) {
  if (session === null) refuse("forbidden", "Only a coworker proposes something");
  const proposal_id = await stageProposal(context, session, proposal);
  return { proposal_id, status: "waits_for_person" as const };
}

const STAGED = "It waits on the chat's card: nothing happens before the person has approved it.";

export const proposalHandlers = serveTools(proposalTools, {
  propose_project: {
    description: `Proposes a new project to the person, who chooses its folder. ${STAGED}`,
    audience: "coworker",
    run: (input, call) => stage(call, { kind: "project", ...input }),
  },
  propose_teammate: {
    description: `Proposes a new teammate with instructions and, if need be, limits. ${STAGED}`,
    audience: "coworker",
    run: (input, call) => stage(call, { kind: "teammate", ...input }),
  },
  propose_teammate_change: {
    description: `Proposes another name or other instructions for a teammate, by its id or name. The instructions take the place of the earlier ones. ${STAGED}`,
    audience: "coworker",
    run: (input, call) => stage(call, { kind: "teammate_change", ...input }),
  },
  propose_task: {
    description: `Proposes a task for a teammate, in a project or in the teammate's own folder. Refer to what exists by "id" (its name will do) and to what you have proposed by "proposal_id". ${STAGED}`,
    audience: "coworker",
    run: (input, call) => stage(call, { kind: "task", ...input }),
  },
  app_proposals: {
    approve: {
      description: "Set up what the person has approved, or go on after they chose a folder",
      run: (request, { context }) => context.proposals.approve(request),
    },
    wait: {
      description: "Wait until what was approved is set up",
      run: (group, { context, signal }) => context.proposals.wait(group, signal),
    },
    back: {
      description: "The person does not choose a folder now",
      run: (group, { context }) => context.proposals.back(group),
    },
    remove: {
      description: "The person does not want one of the proposals",
      run: ({ proposal_id, ...group }, { context }) => context.proposals.remove(group, proposal_id),
    },
    dismiss: {
      description: "The person wants none of the proposals now",
      run: (group, { context }) => context.proposals.dismiss(group),
    },
  },
});

import { proposalTools } from "@mivo/shared/runtime/protocol/tools/proposals";
import { serveTools } from "./tool";

export const proposalHandlers = serveTools(proposalTools, {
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

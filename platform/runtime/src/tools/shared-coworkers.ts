import { sharedCoworkerTools } from "@mivo/shared/runtime/protocol/tools/shared-coworkers";
import { addSharedCoworkers, sharedCoworkersOf } from "../coworkers/shared-coworkers";
import { serveTools } from "./tool";

export const sharedCoworkerHandlers = serveTools(sharedCoworkerTools, {
  shared_coworkers: {
    description: "The coworkers that come with a project's folder and that the person has not got yet",
    run: ({ project_id }, { context }) => ({
      coworkers: sharedCoworkersOf(context, project_id).map(({ id, name }) => ({ id, name })),
    }),
  },
  reuse_shared_coworkers: {
    description: "Add coworkers that come with a project's folder to those of the person",
    run: ({ project_id, coworker_ids }, { context }) => ({
      coworker_ids: addSharedCoworkers(context, project_id, coworker_ids),
    }),
  },
});

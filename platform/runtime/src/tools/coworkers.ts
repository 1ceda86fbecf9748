import { coworkerTools } from "@mivo/shared/runtime/protocol/tools/coworkers";
import { saveTrainedTask } from "../coworkers/save-task";
import { listState, readState, writeState } from "../coworkers/state-requests";
import { requestRemoval } from "../limits/removals";
import { proposeLimitChanges } from "../proposals/propose-limits";
import { type NewProposal, stageProposal } from "../proposals/stage";
import { refuse } from "../refusal";
import { postMessage, postToThread, recipientOf, startHelper } from "../sessions/team";
import { type CoworkerCall, serveTools } from "./tool";

/** What the person can say yes to; a coworker can only put it on the card. */
async function stage({ context, session }: CoworkerCall, proposal: NewProposal) {
  const proposal_id = await stageProposal(context, session, proposal);
  return { proposal_id, status: "waits_for_person" as const };
}

const STAGED = "It waits on the chat's card: nothing happens before the person has approved it.";

export const coworkerHandlers = serveTools(coworkerTools, {
  spawn: {
    description:
      "Hands a part of your work to a helper, who works beside you in the same folder. Its result reaches you as a message; go on or end your turn meanwhile",
    run: (request, { context, session }) => startHelper(context, session, request),
  },
  post: {
    description:
      "Writes to a teammate in the same project, or to a helper of yours. An answer reaches you as a message",
    async run({ to, ...message }, { context, session: from }) {
      if (to.startsWith("group:"))
        return { message_id: await postToThread(context, { ...message, from, to }) };
      return {
        message_id: await postMessage(context, { ...message, from, to: recipientOf(context, from, to) }),
      };
    },
  },
  propose_project: {
    description: `Proposes a new project to the person, who chooses its folder. ${STAGED}`,
    run: (input, call) => stage(call, { kind: "project", ...input }),
  },
  propose_teammate: {
    description: `Proposes a new teammate with instructions and, if need be, limits. ${STAGED}`,
    run: (input, call) => stage(call, { kind: "teammate", ...input }),
  },
  propose_teammate_change: {
    description: `Proposes another name or other instructions for a teammate, by its id or name. The instructions take the place of the earlier ones. ${STAGED}`,
    run: (input, call) => stage(call, { kind: "teammate_change", ...input }),
  },
  propose_task: {
    description: `Proposes a task for a teammate, in a project or in the teammate's own folder. Refer to what exists by "id" (its name will do) and to what you have proposed by "proposal_id". ${STAGED}`,
    run: (input, call) => stage(call, { kind: "task", ...input }),
  },
  propose_limit_changes: {
    description:
      'Proposes changes to your own limits (scope "coworker") or, in a chat about a project, to those of all its coworkers (scope "project"). Name a limit by its id or its text. The mode "enforced" forbids, "ask_first" has the person asked each time. Call it once with all changes: a later proposal takes the place of one that waits. Nothing changes before the person has saved it in the chat.',
    run(proposal, { context, session }) {
      proposeLimitChanges(context, context.sessions.placeOf(session), proposal);
      return { status: "waits_for_person" };
    },
  },
  request_limit_removal: {
    description:
      "Ask the person to take away a limit of the project that you work in. It holds until they have agreed.",
    run({ limit }, { context, session }) {
      requestRemoval(context, context.sessions.placeOf(session), limit);
      return { status: "waits_for_person" };
    },
  },
  save_trained_task: {
    description:
      "Saves a task that you have learned, or its new version, so that you can do it again. With a schedule it also runs by itself",
    run: (request, { context, session }) => saveTrainedTask(context, session, request),
  },
  state_set: {
    description: "Writes one of your session's requests to Mivo, under the key that your instructions name",
    run: (request, { context, session }) => ({ version: writeState(context, session, request) }),
  },
  state_get: {
    description:
      "Reads the answer to one of your session's requests, under the key that your instructions name",
    run: (request, { context, session }) => readState(context, session, request),
  },
  state_list: {
    description: "All requests of your session to Mivo, with their answers",
    run: (request, { context, session }) => ({ entries: listState(context, session, request) }),
  },
  request_file: {
    description:
      "Asks the person for a file that you cannot open where it lies; end your turn then, it comes with their next message",
    run({ name }, { context, session }) {
      context.sessions.requestFile(session, name);
      return {};
    },
  },
  run_outside: {
    description:
      'Runs a shell command that fails otherwise with "Read-only file system", once the person has said yes to it. It starts in their home folder: name your files by their whole paths. Your own tools cannot change what is hidden in the home folder (such as ~/.bashrc, ~/.gitconfig, most of ~/.config and ~/.local), nor what starts by its name, nor put anything new directly into the home folder: use this for it, and for installing programs, also with "pip install --user": what only your work needs goes into a virtual environment in your folder without a question. It has no administrator rights either',
    run: ({ command }, { context, session, signal }) => context.sessions.runOutside(session, command, signal),
  },
  type_secret: {
    description:
      'Types a saved sign-in password of this project into the password field that has the focus, without showing it to you. "typed": go on with the sign-in; "not_a_password_field": choose the field first, or use autofill',
    async run({ name }, { context, session }) {
      const project = context.sessions.placeOf(session)?.project_id;
      if (!project) return refuse("forbidden", "Only a project has saved passwords");
      const password = await context.projectSecrets.password(project, name);
      if (password === null)
        return refuse("invalid_params", "The project has no such password", { field: "name" });
      return { result: await context.computerUse.typeSecret(session, password) };
    },
  },
});

import type { Locale } from "@mivo/shared/i18n/locales";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { RuntimeTool, ToolArgumentsOf, ToolOutput } from "@mivo/shared/runtime/protocol/tools/define";
import { type AppProposalsReply, proposalTools } from "@mivo/shared/runtime/protocol/tools/proposals";
import type { ProposalGroup } from "../../../coworkers/open-proposals";
import { aiAppName } from "../../../engines/apps/names";
import { pickFolder } from "../../../runtime/folders";
import { currentRuntime } from "../../../stores/current-runtime";
import { findChat, getSettings } from "../../../stores/records";
import type { ToastText } from "../../../ui/toasts";

const actions = proposalTools.app_proposals;
type Action = keyof typeof actions;
type Fields<A extends Action> = Omit<ToolArgumentsOf<(typeof actions)[A]>, "chat_id" | "session_id" | "turn">;

/** Tells the Runtime what the person decided about the proposals of one card; null without a Runtime. */
export async function callAppProposals<A extends Action>(
  action: A,
  chatId: string,
  { session_id, turn }: Pick<ProposalGroup, "session_id" | "turn">,
  fields: Fields<A>,
): Promise<RuntimeCallResult<ToolOutput<(typeof actions)[A]>> | null> {
  const client = currentRuntime();
  if (!client) return null;
  const tool: RuntimeTool = actions[action];
  const result = await client.call(tool, {
    chat_id: chatId,
    session_id,
    turn,
    ...fields,
  } as never);
  return result as RuntimeCallResult<ToolOutput<(typeof actions)[A]>>;
}

export type ProposedProject = Extract<ProposalGroup["proposals"][number], { readonly kind: "project" }>;

/** Whether the person chooses the folder of a project now; `index` counts from 1. */
export type AskForFolder = (project: ProposedProject, index: number, count: number) => Promise<boolean>;

/** True, also where the person put it off; false where it failed without a word; else what to tell them. */
export type ProposalResult = boolean | ToastText;

/** Has all proposals of a card set up that the person has not removed, and follows that to its end. */
export async function approveProposals(
  chatId: string,
  group: ProposalGroup,
  askForFolder: AskForFolder,
  setBusy: (proposalId: string | null) => void,
  locale: Locale,
): Promise<ProposalResult> {
  const chat = findChat(chatId)?.value;
  if (!chat) return false;
  const wanted = group.proposals.filter(
    ({ proposal_id }) => chat.onboarding_apply?.[proposal_id]?.status !== "removed",
  );
  const projects = group.proposals.filter((each): each is ProposedProject => each.kind === "project");
  const approval = { proposal_ids: wanted.map(({ proposal_id }) => proposal_id), locale };
  try {
    let answer = await callAppProposals("approve", chatId, group, approval);
    for (;;) {
      if (!answer) return false;
      if (!answer.ok) return continuationRefusalText(answer.error);
      const { state, pending } = answer.data;
      switch (state) {
        case "done":
        case "paused":
        case "idle":
        case "failed":
          return outcomeOf(answer.data);
        case "accepted":
          answer = await callAppProposals("wait", chatId, group, {});
          break;
        case "needs_folder": {
          const index = projects.findIndex(({ proposal_id }) => proposal_id === pending);
          const project = projects[index];
          if (!project) return false;
          if (!(await askForFolder(project, index + 1, projects.length))) {
            answer = await callAppProposals("back", chatId, group, {});
            break;
          }
          const picked = await pickFolder(undefined, project.suggested_folder);
          setBusy(project.proposal_id);
          const folders = { [project.proposal_id]: picked.ok ? picked.path : null };
          answer = await callAppProposals("approve", chatId, group, { ...approval, folders });
        }
      }
    }
  } finally {
    setBusy(null);
  }
}

function outcomeOf({ state, failure }: AppProposalsReply): ProposalResult {
  if (state === "done" || state === "paused") return true;
  return failure ? continuationRefusalText({ code: failure.code, details: failure }) : false;
}

/** Follows what was approved before this page was there; `found` hears that the Runtime is still at it. */
export async function followApproval(
  chatId: string,
  group: ProposalGroup,
  found: () => void,
): Promise<ProposalResult> {
  // Going back from a choice that nobody is at changes nothing, and tells at once how things stand.
  let answer = await callAppProposals("back", chatId, group, {});
  if (!answer?.ok || answer.data.state !== "accepted") return true;
  found();
  while (answer?.ok && answer.data.state === "accepted")
    answer = await callAppProposals("wait", chatId, group, {});
  if (!answer) return false;
  return answer.ok ? outcomeOf(answer.data) : continuationRefusalText(answer.error);
}

/** What to tell a person when no AI app could take up the work, or it would undo theirs; false for any other refusal. */
export function continuationRefusalText({
  code,
  details = {},
}: Pick<RuntimeErrorData, "code" | "details">): ToastText | false {
  const harness = typeof details.harness === "string" ? details.harness : null;
  const values = { engine: harness === null ? "" : aiAppName(harness) };
  if (code === "record_version_conflict") return { key: "chat.proposal.outdated" };
  if (code === "harness_disabled")
    return harness === null
      ? { key: "errors.command.harness_disabled.body" }
      : { key: "chat.continuation.noApp.disabled", values };
  if (code !== "no_harness_available") return false;
  const { engines } = getSettings();
  const app = EngineIdSchema.safeParse(harness).data;
  const isLeftOut = engines !== null && (app === undefined || !engines.includes(app));
  return details.reason === "not_selected" && harness !== null && isLeftOut
    ? { key: "chat.continuation.noApp.unselected", values }
    : { key: "newChat.noEnabled.body" };
}

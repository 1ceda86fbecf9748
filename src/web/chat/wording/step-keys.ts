import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import { FOLDER_SETTINGS_TOOL, type ToolKind } from "@mivo/shared/tools/tables";
import type { ToolFacts } from "../tools/facts";

// Each kind of tool call has a text for a finished step, for the question before it, for both answers and
// for none, and for a call that a hard limit refused.

export function stepKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.step.${kind}` as const;
}

/** A step that has not come to its end. */
export function runningStepKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.stepRunning.${kind}` as const;
}

export function failedStepKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.stepFailed.${kind}` as const;
}

export function permissionAskKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.permission.${kind}` as const;
}

export function permissionApprovedKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.permissionApproved.${kind}` as const;
}

export function permissionDeniedKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.permissionDenied.${kind}` as const;
}

export function permissionUnansweredKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.permissionUnanswered.${kind}` as const;
}

export function permissionBlockedKey<Kind extends ToolKind>(kind: Kind) {
  return `chat.permissionBlocked.${kind}` as const;
}

/** The values of the texts of finished steps and of answered questions. */
export function kindFactValues(kind: ToolKind, facts: ToolFacts): MessageArguments {
  switch (kind) {
    case "readFiles":
    case "editFiles":
    case "deleteFiles":
    case "moveFiles":
      return {
        count: facts.count,
        named: facts.file === null ? "no" : "yes",
        file: facts.file ?? "",
        ...projectValues(facts),
      };
    case "runCommand":
      return projectValues(facts);
    case "openWebsite":
      return { site: facts.site, searched: facts.searchesWeb ? "yes" : "no" };
    case "sendMessage":
      return { kind: facts.messageKind, recipient: facts.recipient };
    case "installSoftware":
      return { software: facts.software };
    case "useTool":
      return { tool: facts.tool, isFolder: facts.tool === FOLDER_SETTINGS_TOOL ? "yes" : "no" };
  }
}

/** Where it happens: in the chat's project, in a folder of the chat's own, or in another one. */
const projectValues = ({ project, elsewhere }: Pick<ToolFacts, "project" | "elsewhere">) => ({
  project: elsewhere ?? project,
  where: (elsewhere ?? project) === "" ? "chat" : "project",
});

/** The values of questions and refusals, which name the coworker too. */
export function kindTextValues(kind: ToolKind, agent: string, facts: ToolFacts): MessageArguments {
  return { agent, ...kindFactValues(kind, facts) };
}

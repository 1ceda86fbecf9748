import { toolKind } from "@mivo/shared/tools/classify";
import { describeAskedFacts, describeToolAsk } from "../../tools/ask";
import { askUserQuestionInput } from "./engine-questions";
import type { PermissionRecord, TranscriptInput } from "./model";

type Described = Pick<PermissionRecord, "questions" | "kind" | "facts" | "ask" | "tool" | "input">;

interface Asked {
  readonly tool: string;
  readonly input: string;
  readonly actionKind: string | null | undefined;
  readonly description: string | null | undefined;
  /** The tool of the call that waits, where it is known. */
  readonly calledTool?: string | undefined;
}

/** What a request for permission is about, as all who show it say it. `folder`: from which places are seen. */
export function describeRequest(
  { tool, input, actionKind = null, description = null, calledTool }: Asked,
  { harness, project = "", given }: Pick<TranscriptInput, "harness" | "project" | "given">,
  folder: string,
): Described {
  const kind = toolKind(harness, calledTool || tool, actionKind);
  const ask = describeToolAsk(harness, tool, input, folder, {
    actionKind,
    description,
    ...(given && { given }),
  });
  return {
    questions: askUserQuestionInput(harness, tool, input),
    kind,
    facts: describeAskedFacts(kind, { ask, tool, input }, project, folder),
    ask,
    tool,
    input,
  };
}

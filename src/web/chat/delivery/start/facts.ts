import type { FirstMessage } from "@mivo/shared/coworkers/chat-start";
import { readPersonSide } from "../../../coworkers/instructions/rules";
import { waitForHarnessRetry } from "../../../stores/harnesses";
import { getSettings, getTrainedTasks } from "../../../stores/records";
import { defaultChatTitle } from "../titles";
import type { StartRequest } from "./planner";

/**
 * What a chat's start depends on, whatever it is about and wherever it works. Read last: limits may take minutes, and
 * the person may want to be asked again meanwhile.
 */
export async function commonFacts(request: StartRequest) {
  const { engine, model, effort_level, context_size, fast } = request;
  await waitForHarnessRetry();
  return {
    mode: getSettings().default_mode,
    tasks: getTrainedTasks(),
    person: readPersonSide(),
    briefing: null,
    message: firstMessage(request),
    engine,
    model,
    options: { effort_level, context_size, fast },
  };
}

function firstMessage(request: StartRequest): FirstMessage {
  const { prompt, personText = prompt, key, kind, taskId, attachments } = request;
  const isAppOwned = request.firstMessageAppOwned;
  return {
    text: request.deferPrompt ? null : prompt,
    ...(!isAppOwned && !taskId && { personText }),
    ...(key !== undefined && { key }),
    title: request.title ?? defaultChatTitle(personText),
    kind,
    isAppOwned,
    taskId,
    attachments,
  };
}

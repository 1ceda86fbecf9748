import { joinParagraphs } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { FirstRun } from "@mivo/shared/records/first-run";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { Settings } from "@mivo/shared/records/settings";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { resumeStart } from "../chat/delivery/resume";
import { createPersonalChatStarter } from "../chat/delivery/start/personal";
import { withLanguageRule } from "../coworkers/instructions/rules";
import { teammateInstructions } from "../coworkers/instructions/teammate";
import { type EngineLimit, rateLimitFromError } from "../engines/apps/rate-limits";
import type { I18n } from "../i18n/use-i18n";
import { openStartedChat } from "../router/router";
import { getHarnesses } from "../stores/harnesses";
import { currentOwner } from "../stores/owner-key";
import { rereadRecord } from "../stores/record-tables";
import { saveRecord } from "../stores/record-write";
import { findChat, findCoworker, getSettings } from "../stores/records";

// The first steps end in a chat with a coworker who is there from the start.

const NAME = "Mivo";

const PROPOSALS =
  "When the person's request calls for setting up a project, teammate or task, use the matching tool: propose_project, propose_teammate or propose_task. Propose only what they asked for. The tools stage suggestions on a card for the person to approve. Say what was created only after approval and a successful save.";

/** What the coworker opens the chat with. */
export const firstChatPrompt = (): string =>
  withLanguageRule(joinParagraphs(teammateInstructions(NAME, "work"), PROPOSALS));

const saveFirstRun = (firstRun: FirstRun, changes: Partial<FirstRun>): Promise<boolean> => {
  const { first_project_id: _, ...kept } = firstRun;
  return saveRecord("first_run", LOCAL_RECORD_ID, { ...kept, ...changes }, firstRun);
};

/** Reserves the coworker's id before it makes them, so that a second try finds it. */
export async function createFirstCoworker(
  firstRun: FirstRun,
  { organization_id, user_id }: Settings,
  coworkerId: string,
  text: I18n["text"],
): Promise<boolean> {
  if (!(await saveFirstRun(firstRun, { first_coworker_id: coworkerId }))) return false;
  const coworker: Coworker = {
    version: 1,
    organization_id,
    user_id,
    engine: null,
    model: null,
    name: NAME,
    instructions: text("firstRun.mivo.instructions"),
  };
  return saveRecord("coworkers", coworkerId, coworker);
}

/** Whether the first steps are over, or which used-up AI apps stand in the way. */
export type FirstChatResult = boolean | EngineLimit;
export type FinishFirstRun = (client: RuntimeCaller, text: I18n["text"]) => Promise<FirstChatResult>;

const STARTERS = { create: createFirstCoworker, start: createPersonalChatStarter };

/** However often it is tried, there is one coworker and one chat. */
export function startFirstChat(
  coworkerId: string,
  readFirstRun: () => FirstRun,
  starters: Pick<typeof STARTERS, "create" | "start"> = STARTERS,
): FinishFirstRun {
  const starter = starters.start(() => {
    const coworker = findCoworker(coworkerId);
    if (!coworker) throw new Error("Mivo is missing after setup");
    return coworker;
  });
  return async (client, text) => {
    const isSamePerson = currentOwner("account");
    if (
      !findCoworker(coworkerId) &&
      !(await starters.create(readFirstRun(), getSettings(), coworkerId, text))
    )
      return false;
    const result = await starter.run(client, {
      key: coworkerId,
      prompt: firstChatPrompt(),
      firstMessageAppOwned: true,
      title: text("firstRun.mivo.chatTitle"),
      engine: null,
      model: null,
    });
    if (!isSamePerson()) return false;
    if (!result.ok)
      return (
        result.kind === "runtime" && (rateLimitFromError(result.error, getHarnesses(), "firstRun") ?? false)
      );
    const { sessionId } = result;
    // A session that ended before its coworker got the message gives it to them now.
    if (result.reused) await resumeStart(sessionId);
    if (!findChat(sessionId)) await rereadRecord("chats", sessionId);
    if (!findChat(sessionId) || !isSamePerson()) return false;
    if (!(await saveFirstRun(readFirstRun(), { first_coworker_id: coworkerId, step: "done" }))) return false;
    if (isSamePerson()) openStartedChat(sessionId);
    return true;
  };
}

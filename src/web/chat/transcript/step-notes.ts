import { CLOSED_TO_COWORKERS, type ToolKind } from "@mivo/shared/tools/tables";
import { featureOff } from "../../device/bridge";
import type { I18n } from "../../i18n/use-i18n";
import { lowerFirst } from "../tools/facts";
import { mcpActionLabel } from "../wording/ask-text";
import { answeredText } from "../wording/permission-texts";
import {
  failedStepKey,
  kindFactValues,
  kindTextValues,
  permissionBlockedKey,
  permissionDeniedKey,
  permissionUnansweredKey,
  runningStepKey,
  stepKey,
} from "../wording/step-keys";
import {
  isDeclined,
  LIMIT_BLOCK_DETAILS,
  type PermissionOutcome,
  permissionStepKey,
  type StepState,
} from "../wording/step-texts";
import type { StepRecord } from "./model/model";

type Text = I18n["text"];

/** The names of trained tasks, by id. */
export type TaskNames = ReadonlyMap<string, string>;

/** What the coworker does, did or could not do, in a line. */
export function stepTitle(
  { skill, title, kind, facts, result, failed, endedAs }: StepRecord,
  taskNames: TaskNames,
  text: Text,
): string {
  const isFailed = endedAs ? endedAs === "failed" : failed;
  const form = isFailed ? "stepFailed" : result === null || endedAs ? "stepRunning" : "step";
  if (skill !== null)
    return text(`chat.${form}.followedTask`, { known: "yes", task: taskNames.get(skill) ?? skill });
  switch (title?.type) {
    case "computer":
      return text(`chat.${form}.computer`, { action: title.action });
    case "helper":
      return text("chat.step.askedHelper", {
        described: title.task ? "yes" : "no",
        task: title.task ? lowerFirst(title.task) : "",
      });
    case "runtime":
      if (title.action === "askedMivo")
        return text(`chat.${form}.mcp`, { action: "use", target: text("common.productName") });
      return text(`chat.${form}.runtime`, { action: title.action });
    case "mcp":
      return text(`chat.${form}.mcp`, { action: title.action, target: mcpActionLabel(title, text) });
  }
  if (facts.search !== null) return text(`chat.${form}.search`, { words: facts.search });
  const values = kindFactValues(kind, facts);
  if (form === "stepRunning") return text(runningStepKey(kind), values);
  if (form === "stepFailed") return text(failedStepKey(kind), values);
  return isFileKind(kind) && facts.file !== null
    ? text(`chat.stepFile.${kind}`, { file: facts.file })
    : text(stepKey(kind), values);
}

const isFileKind = (kind: ToolKind) =>
  kind === "readFiles" || kind === "editFiles" || kind === "deleteFiles" || kind === "moveFiles";

interface StepNoteFacts {
  readonly state: StepState;
  readonly outcome?: PermissionOutcome | undefined;
  readonly agent: string;
  readonly lostBrowserTab: boolean;
}

/** The title of a step that never ran, because the person or Mivo did not allow it; null for all others. */
export function refusedStepTitle(
  { kind, facts, stoppedByMivo }: StepRecord,
  outcome: PermissionOutcome | undefined,
  agent: string,
  text: Text,
): string | null {
  if (outcome?.unanswered) return answeredText(permissionUnansweredKey, { ...outcome, kind }, text);
  if (outcome && isDeclined(outcome)) return answeredText(permissionDeniedKey, { ...outcome, kind }, text);
  return stoppedByMivo ? text(permissionBlockedKey(kind), kindTextValues(kind, agent, facts)) : null;
}

/** What the fence around coworkers makes programs say. */
const NO_ADMINISTRATOR =
  /^(?:sudo: .*(?:no new privileges|effective uid is not 0|owned by uid 0)|pkexec must be setuid root)/m;
const CLOSED_PLACE = /read-only file system|\bEROFS\b|cannot (?:re)?move .*resource busy/i;

/** What else there is to say of a step; null: nothing. */
export function stepNote(
  step: StepRecord,
  { state, outcome, agent, lostBrowserTab }: StepNoteFacts,
  text: Text,
): string | null {
  if (lostBrowserTab) return text("chat.step.browserTabUnavailable");
  if (outcome?.parentAnswered)
    return text(
      outcome.decision === "allow" ? "chat.permission.parentApproved" : "chat.permission.parentDenied",
      {
        agent,
      },
    );
  if (state === "failed" && step.result && NO_ADMINISTRATOR.test(step.result))
    return text("chat.step.noAdministrator", { agent });
  if (
    state === "failed" &&
    step.result &&
    (CLOSED_PLACE.test(step.result) || step.result.includes(CLOSED_TO_COWORKERS))
  )
    return text("chat.step.closedPlace", { agent });
  // The title says so.
  if (outcome?.unanswered || (outcome && isDeclined(outcome) && !outcome.instructed)) return null;
  if (outcome && !step.endedAs) return text(permissionStepKey(outcome), { time: outcome.time });
  if (state === "failed" && step.stoppedByMivo) return text(LIMIT_BLOCK_DETAILS[step.stoppedByMivo]);
  if (state === "failed" && step.stoppedByApp !== undefined)
    return appStopNote(step, step.stoppedByApp, agent, text);
  if (state === "stopped") return text("chat.step.stopped");
  return state === "failed" && step.result === null ? text("chat.step.unfinished") : null;
}

function appStopNote(step: StepRecord, engine: string, agent: string, text: Text): string {
  if (step.safetyUndecided) return text("chat.step.safetyUndecided", { engine, agent });
  if (step.safetyCheck && !featureOff("engineSettings"))
    return text("chat.step.safetyBlocked", { engine, agent, mode: text("chat.mode.yolo") });
  return `${text("chat.step.appStopped", { engine })} ${text("chat.step.appStoppedDetail", { engine })}`;
}

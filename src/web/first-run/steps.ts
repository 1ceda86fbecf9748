import type { FirstRun, FirstRunStep } from "@mivo/shared/records/first-run";
import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import { bridgeOf } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { saveRecord } from "../stores/record-write";

// What a new person goes through, in this order. Only a Mac has permissions to ask for.

const STEPS = ["signIn", "aiApps", "permissions", "startChat"] as const;

/** A step that has a screen. */
export type OpenFirstRunStep = (typeof STEPS)[number];

export const FIRST_RUN_STEP_LABELS: Readonly<Record<OpenFirstRunStep, MessageKey>> = {
  signIn: "firstRun.steps.signIn",
  aiApps: "firstRun.steps.aiApps",
  permissions: "firstRun.steps.permissions",
  startChat: "firstRun.mivo.chatTitle",
};

export const hasMacPermissions = (): boolean => bridgeOf()?.macPermissions !== undefined;

/** The screen for the step that is stored, which another computer or an earlier version may have left there. */
export function openFirstRunStep(step: FirstRunStep, mac: boolean): OpenFirstRunStep | null {
  switch (step) {
    case "done":
      return null;
    case "permissions":
      return mac ? "permissions" : "startChat";
    case "firstProject":
    case "firstCoworker":
      return mac ? "permissions" : "aiApps";
    default:
      return step;
  }
}

export function nextFirstRunStep(step: OpenFirstRunStep, mac: boolean): FirstRunStep {
  switch (step) {
    case "signIn":
      return "aiApps";
    case "aiApps":
      return mac ? "permissions" : "done";
    case "permissions":
      return "startChat";
    case "startChat":
      return "done";
  }
}

/** Stores the record on its next step. Without `firstProjectId` it keeps its project, with null it loses it. */
export async function advanceFirstRun(
  record: FirstRun,
  firstProjectId: string | null | undefined,
  mac: boolean,
): Promise<boolean> {
  const open = openFirstRunStep(record.step, mac);
  if (!open) return true;
  const { first_project_id = null, ...rest } = record;
  const projectId = firstProjectId === undefined ? first_project_id : firstProjectId;
  const next: FirstRun = {
    ...rest,
    ...(projectId !== null && { first_project_id: projectId }),
    step: nextFirstRunStep(open, mac),
  };
  return saveRecord("first_run", LOCAL_RECORD_ID, next, record);
}

export interface ListedStep {
  readonly step: OpenFirstRunStep;
  readonly status: "done" | "current" | "upcoming";
}

/** The steps as the person sees them ahead; the chat that they lead to is no step of its own. */
export function listedSteps(open: OpenFirstRunStep, mac: boolean): readonly ListedStep[] {
  const position = STEPS.indexOf(open);
  return STEPS.flatMap((step, index) => {
    if (step === "startChat" || (step === "permissions" && !mac)) return [];
    const status = index < position ? "done" : index === position ? "current" : "upcoming";
    return [{ step, status } as const];
  });
}

import type { Settings } from "@mivo/shared/records/settings";
import type { IconName } from "../../ui/icons";
import type { StepState } from "../wording/step-texts";

export interface StateIcon {
  readonly icon: IconName;
  readonly colour: string;
  readonly spins?: true;
}

export const STEP_STATE_ICONS: Readonly<Record<StepState, StateIcon>> = {
  running: { icon: "loader", colour: "text-accent-text", spins: true },
  done: { icon: "check", colour: "text-success" },
  stopped: { icon: "ban", colour: "text-secondary" },
  failed: { icon: "x", colour: "text-danger" },
};

export type Density = Settings["display_density"];

export const STEP_DENSITIES: Readonly<Record<Density, { readonly row: string; readonly details: string }>> = {
  comfortable: { row: "gap-space-12 py-space-10", details: "py-space-12" },
  compact: { row: "gap-space-10 py-space-6", details: "py-space-10" },
};

import type { ComponentType } from "react";
import type { ReportStart } from "./toasts";

export interface ReportThisButtonProps {
  readonly report: ReportStart;
  readonly look?: "link";
  readonly size?: "sm";
  /** Shows the button even where reporting is off otherwise. */
  readonly setup?: boolean;
  readonly availableReadOnly?: boolean;
}

interface NoticeParts {
  /** Opens a problem report about the notice. */
  readonly ReportThisButton: ComponentType<ReportThisButtonProps>;
  /** Lets the person end a chat where the Runtime has no room for another. */
  readonly CapacityPanel: ComponentType;
}

let parts: Partial<NoticeParts> = {};

/**
 * Toasts and banners hold pieces of screens that are themselves made of this kit. The page hands them in before it
 * is first drawn; a notice goes without what is missing.
 */
export function installNoticeParts(given: Partial<NoticeParts>): void {
  parts = given;
}

export const noticeParts = (): Partial<NoticeParts> => parts;

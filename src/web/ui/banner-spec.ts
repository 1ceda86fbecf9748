import type { ReactNode } from "react";
import type { BannerAction } from "./banner";
import type { IconName } from "./icons";
import type { ReportStart } from "./toasts";

/** One banner of a chat, wherever the screen puts it. */
export interface BannerSpec {
  readonly tone: "error" | "neutral";
  readonly title: string;
  readonly detail?: ReactNode;
  readonly icon: IconName;
  /** false: trying again would not help. */
  readonly retryable?: false;
  readonly action?: BannerAction;
  readonly extra?: BannerAction;
  readonly alternatives?: readonly BannerAction[];
  readonly report?: ReportStart;
  /** Opens over the page by what the banner offers. */
  readonly dialog?: ReactNode;
  /** The action updates Claude Code, and the banner goes with the need for that. */
  readonly claudeFolderUpdate?: true;
}

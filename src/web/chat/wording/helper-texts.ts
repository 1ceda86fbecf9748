import type { I18n } from "../../i18n/use-i18n";
import type { StatusTone } from "../../ui/badge";
import type { IconName } from "../../ui/icons";
import { lowerFirst } from "../tools/facts";
import type { HelperGroupState } from "../transcript/model/helper-groups";

/** A longer task shows clipped. */
export const HELPER_TASK_MAX_CHARS = 600;
export const HELPER_TASK_MAX_LINES = 8;

export const isLongHelperTask = (task: string): boolean =>
  task.length > HELPER_TASK_MAX_CHARS || task.split("\n").length > HELPER_TASK_MAX_LINES;

export const helperCardTitle = (text: I18n["text"], agent: string, task: string | null): string =>
  text("chat.helperCard.title", {
    agent,
    described: task ? "yes" : "no",
    task: task ? lowerFirst(task) : "",
  });

export const HELPER_STATE_ICONS: Readonly<
  Record<HelperGroupState, { readonly icon: IconName; readonly colour: string; readonly spins?: true }>
> = {
  working: { icon: "loader", colour: "text-accent-text", spins: true },
  waiting: { icon: "shield", colour: "text-accent-text" },
  done: { icon: "check", colour: "text-success" },
  stopped: { icon: "ban", colour: "text-secondary" },
  failed: { icon: "x", colour: "text-danger" },
};

export const HELPER_STATE_TONES: Readonly<Record<HelperGroupState, StatusTone>> = {
  working: "working",
  waiting: "needs",
  done: "neutral",
  stopped: "neutral",
  failed: "stopped",
};

import { formatMessage } from "../i18n/message-format";
import { NATIVE_MESSAGES } from "../i18n/messages/native";
import type { ToolKind } from "../tools/tables";
import type { VoiceLocale } from "./contract";

// What a coworker says in a call while its answer is not there yet, and how often.

export const FIRST_CUE_DELAY_MS = 6000;
export const LATER_CUE_DELAY_MS = 60_000;
/** After so many cues that say nothing new, only progress is worth a word. */
export const STILL_CUE_LIMIT = 3;

/** What a coworker is doing, in a form that can be said. */
export type ProgressStep =
  | { readonly kind: Exclude<ToolKind, "useTool"> | "askHelper" | "computer" }
  | { readonly kind: "app"; readonly app: string };

export interface ProgressItem {
  readonly sessionId: string;
  /** The event with which the step began. */
  readonly seq: number;
  readonly at: number;
  /** Before that it is not worth a word. */
  readonly readyAt: number;
  /** A helper of the coworker does it. */
  readonly helper: boolean;
  readonly step: ProgressStep;
}

export const PROGRESS_STEP_KEYS = {
  readFiles: "voice.cue.progress.step.readFiles",
  editFiles: "voice.cue.progress.step.editFiles",
  deleteFiles: "voice.cue.progress.step.deleteFiles",
  moveFiles: "voice.cue.progress.step.moveFiles",
  runCommand: "voice.cue.progress.step.runCommand",
  openWebsite: "voice.cue.progress.step.openWebsite",
  sendMessage: "voice.cue.progress.step.sendMessage",
  installSoftware: "voice.cue.progress.step.installSoftware",
  askHelper: "voice.cue.progress.step.askHelper",
  app: "voice.cue.progress.step.app",
  computer: "voice.cue.progress.step.computer",
} as const satisfies Readonly<Record<ProgressStep["kind"], keyof typeof NATIVE_MESSAGES.en>>;

export function progressCueText(
  locale: VoiceLocale,
  { helper, step }: Pick<ProgressItem, "helper" | "step">,
) {
  const texts = NATIVE_MESSAGES[locale];
  const doing = formatMessage(
    texts[PROGRESS_STEP_KEYS[step.kind]],
    step.kind === "app" ? { app: step.app } : {},
    locale,
  );
  const frame = texts[helper ? "voice.cue.progress.helper" : "voice.cue.progress.lead"];
  return formatMessage(frame, { step: doing }, locale);
}

/** What has been said while a reply was awaited. */
export interface CueState {
  cues: number;
  /** Of these, how many told nothing new. */
  stillCues: number;
  /** By session: the latest step that was told. */
  readonly seenProgress: Map<string, number>;
  /** The voice failed: nothing more is said until there is a reply. */
  cuesDisabled: boolean;
  /** When the next one is due. */
  cueAt: number | null;
}

/** What helpers had begun before the person asked is no progress. */
export const freshCueState = (progress: readonly ProgressItem[]): CueState => ({
  cues: 0,
  stillCues: 0,
  seenProgress: new Map(
    progress.filter(({ helper }) => helper).map(({ sessionId, seq }) => [sessionId, seq]),
  ),
  cuesDisabled: false,
  cueAt: null,
});

export const nextCueDelay = ({ cues }: CueState): number =>
  cues === 0 ? FIRST_CUE_DELAY_MS : LATER_CUE_DELAY_MS;

export const untoldProgress = (
  { seenProgress }: CueState,
  progress: readonly ProgressItem[],
): readonly ProgressItem[] =>
  progress.filter(({ sessionId, seq }) => seq > (seenProgress.get(sessionId) ?? -1));

/** When the next cue has something to say; Infinity while it has not. */
export function cueReadyAt(cues: CueState, progress: () => readonly ProgressItem[]): number {
  if (cues.stillCues < STILL_CUE_LIMIT) return 0;
  return Math.min(...untoldProgress(cues, progress()).map(({ readyAt }) => readyAt));
}

export interface WorkingCuePhrases {
  readonly first: readonly string[];
  readonly later: readonly string[];
}

/** What a coworker says while the answer is not there yet; with `helper` one that waits for its helper. */
export function workingCuePhrases(locale: VoiceLocale, helper = false): WorkingCuePhrases {
  const texts = NATIVE_MESSAGES[locale];
  return helper
    ? {
        first: [texts["voice.cue.helper.first.one"], texts["voice.cue.helper.first.two"]],
        later: [
          texts["voice.cue.helper.later.one"],
          texts["voice.cue.helper.later.two"],
          texts["voice.cue.helper.later.three"],
        ],
      }
    : {
        first: [texts["voice.cue.first.one"], texts["voice.cue.first.two"]],
        later: [texts["voice.cue.later.one"], texts["voice.cue.later.two"], texts["voice.cue.later.three"]],
      };
}

/** Takes the phrases in turn, from one reply to the next. */
export function createStillPhrasePicker() {
  const used = { lead: { first: 0, later: 0 }, helper: { first: 0, later: 0 } };
  return (phrases: WorkingCuePhrases, helper: boolean, cues: CueState) => {
    const group = cues.cues === 0 ? "first" : "later";
    const counters = used[helper ? "helper" : "lead"];
    const choice = phrases[group];
    return {
      text: choice[counters[group] % choice.length] ?? "",
      /** It was heard. */
      count(): void {
        counters[group] += 1;
        cues.stillCues += 1;
        cues.cues += 1;
      },
    };
  };
}

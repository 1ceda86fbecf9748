import type { DictationStatus } from "@mivo/shared/dictation/contract";

/** What the models for dictation and for the voice have in common. */
type SpeechModelStatus = Pick<DictationStatus, "phase" | "size">;

export const isModelDownloadBusy = ({ phase }: Pick<SpeechModelStatus, "phase">): boolean =>
  phase === "downloading" || phase === "verifying";

/** Bytes that using the model would download first. */
export const downloadSizeNeeded = ({ phase, size }: SpeechModelStatus): number =>
  phase === "none" || phase === "failed" ? size : 0;

/** What is told of a model for speech, whichever it is. */
interface SpeechModelState {
  readonly phase: string;
  readonly size: number;
}

export const isModelDownloadBusy = ({ phase }: Pick<SpeechModelState, "phase">): boolean =>
  phase === "downloading" || phase === "verifying";

/** Bytes that using the model would download first. */
export const downloadSizeNeeded = ({ phase, size }: SpeechModelState): number =>
  phase === "none" || phase === "failed" ? size : 0;

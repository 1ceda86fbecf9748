import { useState } from "react";
import { useFolderCacheRevision } from "../../coworkers/own-folder";
import { createTranscriptBuilder } from "../transcript/model/builder";
import type { TranscriptInput, TranscriptModel } from "../transcript/model/model";

/**
 * The transcript of the chat on screen. `limitKind` must stay the same function for as long as the chat has the
 * same limits.
 */
export function useTranscript(input: TranscriptInput): TranscriptModel {
  const [build] = useState(createTranscriptBuilder);
  // A coworker's own folder becomes known later than what was done in it.
  useFolderCacheRevision();
  return build(input);
}

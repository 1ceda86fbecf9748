import { MarkdownContent, type MarkdownContentProps } from "../content";
import { MARKDOWN_WORKER_LIMITS, splitLongFence, splitRenderParts } from "../split";
import { splitMarkdownBlocks } from "./blocks";
import type { MarkdownWorkerReply, MarkdownWorkerRequest } from "./messages";

/** Gives the time in milliseconds. */
export type Clock = () => number;

/** Says that the next piece is about to be tried. */
export type Progress = () => void;

/** A fresh worker's code is slow at first, and so is a busy computer: that is no fault of the document. */
const MAX_TRIES = 5;

/** How long something takes, measured again while that is more than the limit. */
export function leastTimeOf(measure: () => number, limit: number): number {
  let time = measure();
  for (let tries = 1; time > limit && tries < MAX_TRIES; tries += 1) time = Math.min(time, measure());
  return time;
}

/** Draws every piece of a markdown text once, to learn whether the page can. */
export function probeRenderBudget(
  { text, footnotes, backReference, localFiles }: MarkdownWorkerRequest,
  progress: Progress,
  clock: Clock = () => performance.now(),
  render: (props: MarkdownContentProps) => unknown = MarkdownContent,
): MarkdownWorkerReply {
  const start = clock();
  const timeOnce = (piece: string) => {
    progress();
    const before = clock();
    render({ text: piece, footnotes, backReference, localFiles, prefix: "md-probe-" });
    return clock() - before;
  };
  const timeOf = (piece: string, limit: number) => leastTimeOf(() => timeOnce(piece), limit);
  let maximum = 0;
  const answer = (blocks: MarkdownWorkerReply["blocks"]) => ({ blocks, maximum, total: clock() - start });
  try {
    const blocks = splitMarkdownBlocks(text);
    for (const block of blocks) {
      if (!splitLongFence(block)) continue;
      const time = timeOf(block, MARKDOWN_WORKER_LIMITS.code);
      if (time <= MARKDOWN_WORKER_LIMITS.code) continue;
      maximum = time;
      return answer(null);
    }
    const pieces = splitRenderParts(blocks).flatMap((part) => (typeof part === "string" ? part : part.parts));
    for (const piece of pieces) {
      maximum = Math.max(maximum, timeOf(piece, MARKDOWN_WORKER_LIMITS.block));
      if (maximum > MARKDOWN_WORKER_LIMITS.block || clock() - start > MARKDOWN_WORKER_LIMITS.total)
        return answer(null);
    }
    return answer(blocks);
  } catch {
    return answer(null);
  }
}

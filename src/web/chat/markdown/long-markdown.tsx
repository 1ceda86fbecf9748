import { useEffect, useState } from "react";
import { featureOff } from "../../device/bridge";
import { MarkdownBlocks } from "./blocks";
import type { FootnoteLabels } from "./parse";
import { keepBlocks, knownBlocks } from "./read-texts";
import { useMarkdownLabels } from "./text";
import { renderMarkdownBlocks } from "./worker-client";
import { estimatedHeight, WrittenText } from "./written-text";

/**
 * A text too long to be read at once and without a place to cut it, such as a code block of many screens. A worker
 * finds out in which blocks the page can draw it; where it cannot, the text shows as it was written.
 */
export function LongMarkdown({ text }: { readonly text: string }) {
  const labels = useMarkdownLabels();
  const blocks = useMarkdownBlocks(text, labels);
  if (blocks === undefined) return <div aria-busy="true" style={{ height: estimatedHeight(text) }} />;
  return blocks ? <MarkdownBlocks key={text} blocks={blocks} labels={labels} /> : <WrittenText text={text} />;
}

type Blocks = readonly string[] | null;

/** Undefined until the worker has answered, null where the page could not draw the text. */
function useMarkdownBlocks(text: string, labels: FootnoteLabels): Blocks | undefined {
  const [answer, setAnswer] = useState<{ readonly text: string; readonly blocks: Blocks }>();
  useEffect(() => {
    if (knownBlocks(text) !== undefined) return;
    const wanted = new AbortController();
    const request = { text, ...labels, localFiles: !featureOff("openLocally") };
    void renderMarkdownBlocks(request, wanted.signal).then((blocks) => {
      if (wanted.signal.aborted) return;
      keepBlocks(text, blocks);
      setAnswer({ text, blocks });
    });
    return () => wanted.abort();
  }, [text, labels]);
  return answer?.text === text ? answer.blocks : knownBlocks(text);
}

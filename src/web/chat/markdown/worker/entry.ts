import { MarkdownContent } from "../content";
import { probeRenderBudget } from "./budget";
import { chunkCsv } from "./csv";
import type { MarkdownWorkerRequest } from "./messages";

// Cuts long documents into blocks off the page's thread. The page ends the worker after its answer.

/** Holds a little of everything, so that the first timed piece does not pay for the start of the parser. */
const WARMUP_DOCUMENT = `# Heading

Some **bold** text and a [link](notes/plan.md).

- One item

| Name | Value |
| --- | --- |
| one | 1 |

\`\`\`text
code
\`\`\`

A note.[^1]

[^1]: Its text.
`;

MarkdownContent({
  text: WARMUP_DOCUMENT,
  prefix: "md-warmup-",
  footnotes: "Footnotes",
  backReference: "Back {n}",
  localFiles: false,
});

const progress = () => postMessage({ progress: true });

addEventListener("message", ({ data: request }: MessageEvent<MarkdownWorkerRequest>) => {
  progress();
  postMessage(
    request.format === "csv" ? chunkCsv(request.text, progress) : probeRenderBudget(request, progress),
  );
});

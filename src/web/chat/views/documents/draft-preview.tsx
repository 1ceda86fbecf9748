import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useState } from "react";
import { featureOff } from "../../../device/bridge";
import { useI18n } from "../../../i18n/use-i18n";
import { RenderFailureBoundary } from "../../../ui/render-failure-boundary";
import { MarkdownBlocks } from "../../markdown/blocks";
import { useMarkdownLabels } from "../../markdown/text";
import { renderMarkdownBlocks } from "../../markdown/worker-client";
import type { ViewReference } from "../reference";
import { DocumentBox } from "./document-box";

interface DraftPreviewProps {
  readonly text: string;
  readonly reference: ViewReference;
}

type Blocks = readonly string[] | null;

/** A text that was edited, as it reads. How it read before stays until the new one is ready. */
export function DraftPreview({ text: draft, reference }: DraftPreviewProps) {
  const { text } = useI18n();
  const labels = useMarkdownLabels();
  /** `undefined` until there is an answer. */
  const [blocks, setBlocks] = useState<Blocks>();
  const [failed, setFailed] = useState<Blocks>();
  useEffect(() => {
    const wanted = new AbortController();
    const { signal } = wanted;
    const request = { text: draft, ...labels, localFiles: !featureOff("openLocally") };
    void renderMarkdownBlocks(request, signal).then((answer) => {
      if (!signal.aborted) setBlocks(answer);
    });
    return () => wanted.abort();
  }, [draft, labels]);

  if (blocks === undefined) return null;
  if (blocks === null || blocks === failed)
    return (
      <p role="status" className="p-space-20 text-secondary text-small">
        {text("chat.views.tooComplex.body")}
      </p>
    );
  return (
    <RenderFailureBoundary
      onFailure={(error) => {
        reportHandledError(error, { site: "chat.views.load", sessionId: reference.sessionId });
        setFailed(blocks);
      }}
    >
      <DocumentBox reference={reference}>
        <div className="mx-auto max-w-measure">
          <MarkdownBlocks blocks={blocks} labels={labels} />
        </div>
      </DocumentBox>
    </RenderFailureBoundary>
  );
}

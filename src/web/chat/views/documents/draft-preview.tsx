import { reportHandledError } from "@mivo/shared/report/handled";
import { type RefObject, useEffect, useRef, useState } from "react";
import { featureOff } from "../../../device/bridge";
import { useStableCallback } from "../../../hooks/stable-callback";
import { useI18n } from "../../../i18n/use-i18n";
import { RenderFailureBoundary } from "../../../ui/render-failure-boundary";
import { MarkdownBlocks } from "../../markdown/blocks";
import { useMarkdownLabels } from "../../markdown/text";
import { renderMarkdownBlocks } from "../../markdown/worker-client";
import { showPlace, type TextPlace } from "../editing/text-place";
import type { ViewReference } from "../reference";
import { DocumentBox } from "./document-box";

interface DraftPreviewProps {
  readonly text: string;
  readonly reference: ViewReference;
  readonly onShown?: () => void;
  /** Where the person was in the text before. */
  readonly reading?: RefObject<TextPlace | null>;
}

type Blocks = readonly string[] | null;

/** A text that was edited, as it reads. How it read before stays until the new one is ready. */
export function DraftPreview({ text: draft, reference, reading, onShown }: DraftPreviewProps) {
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

  const box = useRef<HTMLDivElement>(null);
  const onLoaded = useStableCallback(() => {
    if (box.current && reading?.current) showPlace(box.current, reading.current);
  });
  const isShown = blocks !== undefined;
  const tellShown = useStableCallback(() => onShown?.());
  useEffect(() => {
    if (isShown) tellShown();
  }, [isShown, tellShown]);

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
      <DocumentBox ref={box} reference={reference}>
        <div className="mx-auto max-w-measure">
          <MarkdownBlocks blocks={blocks} labels={labels} onLoaded={onLoaded} />
        </div>
      </DocumentBox>
    </RenderFailureBoundary>
  );
}

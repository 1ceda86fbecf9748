/*
 * Lets a person write a report about a listing and send it to the marketplace. The words live in a
 * form draft under the listing's id, while the phase lives in the component and picks between the
 * form and the closing message. `send` moves the phase along and clears the draft once the report
 * has arrived.
 */
import { type ReportRequest, ReportRequestSchema } from "@mivo/shared/marketplace/contract";
import { useEffect, useRef, useState } from "react";
import { z } from "zod";
import { useI18n } from "../../i18n/use-i18n";
import { useFormDraft } from "../../stores/form-draft";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { HeadedDialog } from "../../ui/dialog";
import { Field } from "../../ui/field";
import type { MarketplaceCaller } from "../caller";

interface MarketplaceReportDialogProps {
  readonly client: MarketplaceCaller;
  readonly listingId: string;
  readonly versionId: string | null;
  readonly onUnauthorized: () => void;
  readonly onClose: () => void;
}

/**
 * Only the reason and its key are drafted; the listing and version ids come from the props each
 * time.
 */
const LISTING_REPORT = {
  name: "listing-report",
  schema: z.object({ reason: z.string(), report_key: z.string() }),
  start: { reason: "", report_key: "" },
};

/** Tells the marketplace's operator what is wrong with a listing. */
export function MarketplaceReportDialog(props: MarketplaceReportDialogProps) {
  const { client, onUnauthorized, onClose } = props;
  const { text } = useI18n();
  const [phase, setPhase] = useState<"editing" | "sending" | "sent" | "failed">("editing");
  const [words, setWords] = useFormDraft(LISTING_REPORT, props.listingId);
  // Built anew on each render, so the check below and `send` see the same report.
  const report: ReportRequest = {
    contract_version: 1,
    ...words,
    listing_id: props.listingId,
    version_id: props.versionId,
  };
  const running = useRef<AbortController | null>(null);
  // Closing the dialog stops a report that is still on its way.
  useEffect(() => () => running.current?.abort(), []);
  const isValid = ReportRequestSchema.safeParse(report).success;
  const limit = text("marketplace.reportLimit");

  async function send() {
    const stop = new AbortController();
    running.current = stop;
    setPhase("sending");
    const reply = await client.report(report, stop.signal);
    // After an unmount neither the phase nor the draft may be touched, so the draft survives a
    // send that was cut short.
    if (stop.signal.aborted) return;
    if (!reply.ok && reply.error === "unauthorized") onUnauthorized();
    else setPhase(reply.ok ? "sent" : "failed");
    // Cleared on success only. After a failure the reason and `report_key` stay as they were, so
    // sending again repeats the same report under the same key.
    if (reply.ok) setWords(LISTING_REPORT.start);
  }

  // The phase, not the draft, decides this view, so emptying the draft does not bring the form
  // back.
  if (phase === "sent")
    return (
      <HeadedDialog
        title={text("marketplace.reportSent")}
        onClose={onClose}
        actions={
          <Button variant="primary" track="marketplace.close" availableReadOnly onClick={onClose}>
            {text("marketplace.close")}
          </Button>
        }
      >
        <p role="status" className="text-pretty text-secondary">
          {text("marketplace.reportSentBody")}
        </p>
      </HeadedDialog>
    );
  return (
    <HeadedDialog
      title={text("marketplace.report")}
      onClose={onClose}
      actions={
        <>
          <Button
            variant="secondary"
            track="marketplace.cancel"
            availableReadOnly
            onClick={() => {
              // Cancel throws the draft away, while the dialog's own `onClose` leaves it for the
              // next time.
              setWords(LISTING_REPORT.start);
              onClose();
            }}
          >
            {text("marketplace.cancel")}
          </Button>
          <Button
            variant="primary"
            track="marketplace.sendReport"
            availableReadOnly
            busy={phase === "sending"}
            disabled={!isValid}
            onClick={() => void send()}
          >
            {text("marketplace.sendReport")}
          </Button>
        </>
      }
    >
      <p className="text-pretty text-secondary">{text("marketplace.reportBody")}</p>
      <Field
        kind="textarea"
        rows={4}
        availableReadOnly
        label={text("marketplace.reportLabel")}
        value={report.reason}
        help={limit}
        error={report.reason !== "" && !isValid ? limit : null}
        disabled={phase === "sending"}
        onChange={(reason) => {
          // The same text arrives once, however often it is sent; another text is another report.
          setWords({ reason, report_key: crypto.randomUUID() });
          // Going back to editing also takes the failure banner away.
          setPhase("editing");
        }}
      />
      {phase === "failed" && (
        <Banner tone="error" icon="triangle-alert" title={text("marketplace.reportFailed")} />
      )}
    </HeadedDialog>
  );
}

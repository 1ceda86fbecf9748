/*
 * Shows the person the files that a report would consist of. Opening the disclosure mounts the
 * inner component, which makes the request, asks the bridge for the contents and then lists each
 * file in a disclosure of its own, as text or as a picture. The state goes from null to either the
 * files or "failed".
 */
import { reportRequests } from "@mivo/shared/bridge/requests/reports";
import { activityBreadcrumbs } from "@mivo/shared/report/activity";
import type { FeedbackRequest, ReportContents } from "@mivo/shared/report/telemetry";
import { useEffect, useRef, useState } from "react";
import { askBridge, bridgeOf } from "../../device/bridge";
import { formatFileSize } from "../../i18n/size";
import { useI18n } from "../../i18n/use-i18n";
import { Disclosure, RawText } from "../../ui/disclosure";
import { LoadingLine } from "../../ui/loading-line";

interface ContentsProps {
  /** Makes the report as it would be sent now. */
  readonly read: () => FeedbackRequest | null;
}

/** Lets the person look at every file that goes with their words. Nothing is gathered before they ask. */
export function ContentsToSend({ read }: ContentsProps) {
  const { text } = useI18n();
  // A bridge without reportContents could not answer, so nothing is offered.
  if (!bridgeOf()?.reportContents) return null;
  return (
    <Disclosure label={text("report.contents.show")} track="report.contents.show">
      <Contents read={read} />
    </Disclosure>
  );
}

async function readContents(request: FeedbackRequest | null): Promise<ReportContents | null> {
  if (!request) return null;
  try {
    // The activity is added here, as it stands at the moment of asking, and replaces any that the
    // request carried.
    const whole = { ...request, activity: [...activityBreadcrumbs()] };
    return await askBridge(bridgeOf(), reportRequests.reportContents, whole);
  } catch {
    // A refused or failed call ends like a request that could not be made: null, which the caller
    // turns into "failed".
    return null;
  }
}

function Contents({ read }: ContentsProps) {
  const { text, locale } = useI18n();
  const [files, setFiles] = useState<ReportContents | "failed" | null>(null);
  // Keeps the read function of the first render. The parent passes a new one as the person types,
  // but the effect runs once, so the list shows the report as it stood when this mounted.
  const request = useRef(read);
  useEffect(() => {
    // An answer that arrives after unmounting is dropped.
    let isShown = true;
    void readContents(request.current()).then((answer) => {
      if (isShown) setFiles(answer ?? "failed");
    });
    return () => {
      isShown = false;
    };
  }, []);
  if (files === null) return <LoadingLine role="status">{text("report.contents.loading")}</LoadingLine>;
  if (files === "failed") return <p role="alert">{text("report.contents.failed")}</p>;
  return (
    <ul className="flex flex-col gap-space-8 pl-space-20">
      {files.map(({ name, kind, content }) => {
        // Text is measured in UTF-8 bytes, not characters: "é" has length 1 but counts 2. Pictures
        // come as base64, where 4 characters carry 3 bytes, so 4000 characters show as 3000 bytes;
        // padding can make this up to 2 bytes too many.
        const bytes = kind === "text" ? new Blob([content]).size : (content.length * 3) / 4;
        return (
          <li key={name}>
            <Disclosure label={`${name} · ${formatFileSize(bytes, locale)}`} track="report.contents.show">
              {kind === "text" ? (
                <RawText text={content} scrolls />
              ) : (
                <img
                  src={`data:image/jpeg;base64,${content}`}
                  alt={name}
                  className="w-full rounded-md border border-subtle"
                />
              )}
            </Disclosure>
          </li>
        );
      })}
    </ul>
  );
}

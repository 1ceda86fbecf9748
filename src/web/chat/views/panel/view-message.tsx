import { useI18n } from "../../../i18n/use-i18n";
import { Button } from "../../../ui/button";
import { Icon } from "../../../ui/icon";
import { noticeParts } from "../../../ui/notice-parts";
import { TooLargeOpenLink } from "../documents/too-large";
import { isFailedPhase, VIEW_STATE_MESSAGES } from "../messages";
import type { ViewReference } from "../reference";
import type { ViewState } from "../slots";

interface ViewMessageProps {
  readonly state: ViewState;
  readonly onActivate: () => void;
  /** A note or a table, which another program can show as well. */
  readonly document: ViewReference | null;
}

/** Tells why a view is not to be seen, and what can be done about it. */
export function ViewMessage({ state, onActivate, document }: ViewMessageProps) {
  const { text } = useI18n();
  const { phase, changed, capacityFull } = state;
  if (phase === "live") return null;
  const [title, body] = VIEW_STATE_MESSAGES[phase === "too_large" && !document ? "cap" : phase];
  const isFailed = isFailedPhase(phase);
  const isLoading = phase === "loading";
  const { ReportThisButton } = noticeParts();
  const heading = changed ? text("chat.views.changed.title") : text(title);
  const changeBody = isFailed ? "chat.views.changed.failed" : "chat.views.changed.body";
  const hasBody = phase !== "inactive" || capacityFull;
  return (
    <div
      role={isFailed ? "alert" : "status"}
      aria-busy={isLoading}
      className="absolute inset-0 flex flex-col items-center justify-center gap-space-16 overflow-y-auto bg-canvas p-space-24 text-center"
    >
      {isLoading && <Icon name="loader" className="animate-spin text-secondary" />}
      <div className="flex max-w-popover flex-col gap-space-4">
        <p className="text-balance font-semibold">{heading}</p>
        {hasBody && (
          <p className="text-pretty text-secondary text-small">{text(changed ? changeBody : body)}</p>
        )}
      </div>
      {!isLoading && phase !== "unsupported" && (
        <div className="flex flex-wrap items-center justify-center gap-space-8">
          <Button
            variant="primary"
            track={phase === "inactive" ? "chat.views.open" : "chat.views.retry"}
            onClick={onActivate}
          >
            {text(phase === "inactive" ? "chat.views.open" : "chat.views.retry")}
          </Button>
          {document && (phase === "too_large" || phase === "too_complex") && (
            <TooLargeOpenLink reference={document} />
          )}
          {isFailed && ReportThisButton && (
            <ReportThisButton report={{ title: text(title), code: title, key: title }} />
          )}
        </div>
      )}
    </div>
  );
}

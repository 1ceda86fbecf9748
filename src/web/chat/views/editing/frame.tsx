/*
 * Surrounds the text of an edit with what the person is told about it. A failed save goes to a
 * toast, while the other states go to a single notice above the text. Both parts read the same
 * session, and the notice tests its states in a fixed order and draws the first that applies, or
 * nothing. Messages that promise a kept draft are swapped for another one while drafts are not all
 * kept.
 */
import { type ReactNode, useId } from "react";
import type { MessageKey } from "../../../i18n/catalogs/en/index";
import { useI18n } from "../../../i18n/use-i18n";
import { useAllKept } from "../../../stores/kept-drafts";
import { Banner, type BannerAction, StatusStrip } from "../../../ui/banner";
import { ToastStack } from "../../../ui/toast-stack";
import { useErrorToast } from "../../../ui/toasts";
import { isFailedPhase, VIEW_STATE_MESSAGES } from "../messages";
import type { ViewPhase } from "../slots";
import type { ViewEditSession } from "./session";
import { viewReadOnlyKey, viewRefusalKey } from "./state";

interface ViewEditFrameProps {
  readonly session: ViewEditSession;
  /** What became of the view below the text that is edited. */
  readonly phase: ViewPhase;
  /** Gives up the draft for the latest file, once the person has confirmed it. */
  readonly onDiscard: () => void;
  readonly children: ReactNode;
}

/** What is told of an edit, around the text itself. */
export function ViewEditFrame({ session, phase, onDiscard, children }: ViewEditFrameProps) {
  const { state, available, save } = session;
  // The same id goes to the toast and to the stack below, which ties this frame's failure to this
  // frame's stack.
  const scope = useId();
  const whileKept = useWhileKept();
  // Either the notice itself or false, so the reason can be read from it without another check of
  // the kind.
  const failure = state.notice?.kind === "failed" && state.notice;
  const isOffline = failure && failure.reason === "offline";
  useErrorToast(
    failure,
    { key: "chat.views.edit.failed.title" },
    {
      scope,
      detail: {
        key: whileKept(isOffline ? "chat.views.edit.failed.offline" : "chat.views.edit.failed.error"),
      },
      retry: save,
      reportAlways: true,
    },
  );
  return (
    <div className="relative flex h-full flex-col">
      <ViewEditNotice session={session} phase={phase} onDiscard={onDiscard} />
      {children}
      <ToastStack scope={scope} actionAvailable={available} />
    </div>
  );
}

/** Most of what is told of a draft that was not saved says that it is kept. */
function useWhileKept(): (key: MessageKey) => MessageKey {
  const isKept = useAllKept();
  // A function is returned because the notice picks its key after early returns, where a hook
  // could not be called.
  return (key) => (isKept ? key : "common.notKept");
}

/** The one thing that the person has to know of the edit. */
export function ViewEditNotice({ session, phase, onDiscard }: Omit<ViewEditFrameProps, "children">) {
  const { text } = useI18n();
  const { state, available, openLatest, closeLatest } = session;
  const { latest, conflict, unavailable, notice } = state;
  const whileKept = useWhileKept();
  // Shared by the conflict and the unconfirmed notice. It is disabled while the view is served
  // from something other than the draft's source, since openLatest would then return without
  // reading.
  const toLatest = {
    label: text("chat.views.edit.conflict.openLatest"),
    track: "chat.views.edit.conflict.openLatest",
    onClick: openLatest,
    disabled: !available,
  } satisfies BannerAction;
  // Has to come before the conflict: opening the latest file leaves `conflict` true, and the other
  // order would hide the way back to the draft.
  if (latest)
    return (
      <NoticePlace>
        <Banner
          tone="neutral"
          icon="file"
          title={text("chat.views.edit.latest.title")}
          detail={text("chat.views.edit.latest.body")}
          action={{
            label: text("chat.views.edit.latest.back"),
            track: "chat.views.edit.latest.back",
            onClick: closeLatest,
          }}
          extra={{
            label: text("chat.views.edit.leave.discard"),
            track: "chat.views.edit.leave.discard",
            onClick: onDiscard,
          }}
        />
      </NoticePlace>
    );
  if (conflict)
    return (
      <NoticePlace>
        <StatusStrip icon="info" title={text("chat.views.edit.conflict.title")} action={toLatest} />
      </NoticePlace>
    );
  if (unavailable !== null && unavailable !== "unsupported")
    return (
      <NoticePlace>
        <Banner
          tone="neutral"
          icon="info"
          title={text("chat.views.edit.readOnly.title")}
          detail={text(viewReadOnlyKey(unavailable))}
        />
      </NoticePlace>
    );
  // The text may or may not have reached the file, so the person can look at the latest one.
  if (notice?.kind === "unconfirmed")
    return (
      <NoticePlace>
        <Banner
          tone="neutral"
          icon="circle-alert"
          title={text("chat.views.edit.unconfirmed.title")}
          detail={text(whileKept("chat.views.edit.unconfirmed.body"))}
          action={toLatest}
        />
      </NoticePlace>
    );
  // A refusal for "changed" does not arrive here, as the reducer turns it into a conflict. A
  // "failed" notice matches neither branch and is left to the toast.
  if (notice?.kind === "refused")
    return (
      <NoticePlace>
        <Banner
          tone="error"
          icon="circle-alert"
          title={text("chat.views.edit.refused.title")}
          detail={text(whileKept(viewRefusalKey(notice.reason)))}
        />
      </NoticePlace>
    );
  // Tested last, so trouble with the view below does not cover what concerns the draft.
  if (isFailedPhase(phase)) {
    const [title, body] = VIEW_STATE_MESSAGES[phase];
    return (
      <NoticePlace>
        <Banner tone="neutral" icon="circle-alert" title={text(title)} detail={text(body)} />
      </NoticePlace>
    );
  }
  return null;
}

const NoticePlace = ({ children }: { readonly children: ReactNode }) => (
  <div className="shrink-0 border-subtle border-b px-space-12 py-space-10">{children}</div>
);

/*
 * Shows a helper that has a session of its own as a HelperCard. The session's events, status and
 * decisions go into a transcript model, which buildHelperTranscript splits into steps for the body
 * and an open request for the ask slot. The queue from useOpenParts then decides whether that
 * request may show yet.
 */
import { memo, useEffect } from "react";
import { aiAppName } from "../../engines/apps/names";
import { chatHash } from "../../router/hashes";
import { useSessionDecisions } from "../../stores/send-queue";
import { useSessionEvents } from "../../stores/session-events";
import { useSessionStatus } from "../../stores/sessions";
import { retainFollowedSessions } from "../../sync/session-follower";
import { LINK_BUTTON_CLASSES } from "../../ui/button";
import { NavLink } from "../../ui/nav-link";
import { sessionTranscriptInput } from "../delivery/session-transcript";
import { useTranscript } from "../open/use-transcript";
import { HelperCard, NoSteps } from "./helper-card";
import { buildHelperTranscript, type HelperSession, helperSessionState, helperTitle } from "./helpers";
import { type ItemContext, TranscriptItemList } from "./item-list";
import { useOpenParts } from "./parts";
import { PermissionGroup } from "./permission/card";

interface HelperSessionCardProps {
  readonly helper: HelperSession;
  /** The AI app of the chat. */
  readonly parentHarness: string;
  readonly items: ItemContext;
}

/** What a helper with a session of its own does. Its events are followed while the card is in the page. */
export const HelperSessionCard = memo(function HelperSessionCard(props: HelperSessionCardProps) {
  const { helper, parentHarness, items } = props;
  const { sessionId, harness } = helper;
  const { agent, text } = items;
  // What retainFollowedSessions returns serves as the effect's cleanup, run on unmount or when the
  // session id changes.
  useEffect(() => retainFollowedSessions(sessionId), [sessionId]);
  const events = useSessionEvents(sessionId);
  const status = useSessionStatus(sessionId);
  const decisions = useSessionDecisions(sessionId);
  const model = useTranscript(sessionTranscriptInput({ sessionId, harness, events, decisions, status }));
  const { steps, ask: own } = buildHelperTranscript(model);
  // Whoever asked first is answered first, the coworker or one of its helpers.
  const { queue } = useOpenParts();
  // A session listed in later has its request held back; without a queue the request shows.
  const ask = queue?.later.includes(sessionId) ? null : own;
  // Only the helper that the queue holds at the moment gets a count; for others it is 0.
  const waiting = queue?.helper?.sessionId === sessionId ? queue.helper.permission.waiting : 0;
  const title = helperTitle(events);
  // Until a status is there the card says done, so an empty one shows no note about working.
  const state = status ? helperSessionState(status, events) : "done";
  // The chat's own running flag is replaced, as a helper may work on after the chat's turn has
  // ended. One that waits for the person counts as not running.
  const shown: ItemContext = {
    ...items,
    running: state === "working",
  };
  return (
    <HelperCard
      title={
        title === null
          ? text("chat.helperCard.untitled", { agent })
          : text("chat.helperCard.session", { agent, title })
      }
      state={state}
      engine={harness === parentHarness ? null : aiAppName(harness)}
      ask={ask && <PermissionGroup {...shown} permission={{ ...ask, waiting }} target={sessionId} />}
      text={text}
    >
      {steps.length === 0 ? (
        state === "working" && <NoSteps text={text} />
      ) : (
        <TranscriptItemList {...shown} items={steps} />
      )}
      <NavLink
        href={chatHash(sessionId)}
        track="shell.open.helperChat"
        className={`self-start ${LINK_BUTTON_CLASSES}`}
      >
        {text("chat.helperCard.open")}
      </NavLink>
    </HelperCard>
  );
});

/*
 * Shows the sessions that are at work outside interactive use, each with a button to stop it. The
 * list is read page by page when the panel appears and again on refresh; a successful stop only
 * takes its row out, without reading again. One `work` state covers loading and stopping and
 * disables the buttons meanwhile, so that one action runs at a time. Failures of both kinds go to
 * the same toast, which is given a way to retry.
 */
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { useEffect, useState } from "react";
import { folderLabel } from "../../coworkers/folder-label";
import { aiAppName } from "../../engines/apps/names";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { currentRuntime } from "../../stores/current-runtime";
import { findChat, useCoworkers } from "../../stores/records";
import { StatusBadge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { LoadingLine } from "../../ui/loading-line";
import { toggleErrorToast } from "../../ui/toasts";
import { cancelSession } from "../delivery/stop";

/** Every session that takes up a space; null where they could not be read. One at rest makes room by itself. */
export async function listOpenSessions(client: RuntimeCaller): Promise<readonly SessionListEntry[] | null> {
  const sessions: SessionListEntry[] = [];
  const asked = new Set<string>();
  let before: string | null = null;
  do {
    // The type is written out because `page` is read with `before`, which in turn is set from
    // `page`; TypeScript cannot infer its way out of that circle.
    const page: Awaited<ReturnType<typeof readPage>> = await readPage(client, before);
    // One failed page discards those already read: a partial list would look complete.
    if (!page.ok) return null;
    sessions.push(...page.data.sessions);
    before = page.data.next_before;
    // A cursor that comes back a second time would keep the loop going for ever, so it counts as a
    // failed read.
    if (before !== null && asked.has(before)) return null;
    if (before !== null) asked.add(before);
  } while (before !== null);
  // Filtering waits until the end, as a page without a single match can still have others behind
  // it.
  return sessions.filter(({ kind, state }) => kind !== "interactive" && isAtWork(state));
}

/**
 * The first page is asked for without `before`; later ones pass on the cursor from the page
 * before.
 */
const readPage = (client: RuntimeCaller, before: string | null) =>
  client.call(sessionTools.runtime_admin.sessions, {
    state: "open",
    limit: 500,
    ...(before !== null && { before }),
  });

/** Stops a session in the person's name; false where that failed. */
async function stopOpenSession(client: RuntimeCaller, sessionId: string): Promise<boolean> {
  // A null from `cancelSession` counts as success, anything else as failure.
  return (await cancelSession(client, sessionId, "person")) === null;
}

/**
 * Called after success as well as failure, with the outcome in `ok`.
 */
const capacityFailureToast = (ok: boolean, retry: () => void): void =>
  toggleErrorToast(
    ok,
    { key: "chat.capacity.failedTitle" },
    { detail: { key: "chat.capacity.failed" }, retry },
  );

/** Lists what takes up the Runtime's spaces, and lets the person make room for another chat. */
export function CapacityPanel() {
  const { text } = useI18n();
  const [sessions, setSessions] = useState<readonly SessionListEntry[] | null>(null);
  // null means at rest, and an object names the session being stopped. It starts as "loading" so
  // that the first drawing, before the effect has run, already shows the loading line.
  const [work, setWork] = useState<{ readonly stops: string } | "loading" | "failed" | null>("loading");
  const refresh = useStableCallback(async () => {
    setWork("loading");
    const client = currentRuntime();
    // Without a Runtime `found` is null, just as after a failed read. An empty list is truthy and
    // so counts as read.
    const found = client && (await listOpenSessions(client));
    // A failure clears the old rows too. The text for an empty list does not appear then, since it
    // needs `work` to be null.
    setSessions(found ?? []);
    setWork(found ? null : "failed");
    capacityFailureToast(found !== null, () => void refresh());
  });
  // `refresh` must stay the same function between renders: it sets state, so a new one each time
  // would load again without end.
  useEffect(() => void refresh(), [refresh]);

  const stop = async (id: string) => {
    setWork({ stops: id });
    const client = currentRuntime();
    const isStopped = client !== null && (await stopOpenSession(client, id));
    // Filters the list as it is now, not as it was before the wait for the stop.
    if (isStopped) setSessions((listed) => listed?.filter(({ session_id }) => session_id !== id) ?? null);
    // Also after a failure: the row stays, its button works again, and the toast alone tells of
    // it.
    setWork(null);
    capacityFailureToast(isStopped, () => void stop(id));
  };

  const isBusy = work !== null && work !== "failed";
  // The type of null is "object" as well, hence the optional access.
  const stopping = typeof work === "object" ? work?.stops : undefined;
  return (
    <section
      aria-label={text("chat.capacity.title")}
      className="flex flex-col gap-space-10 border-subtle border-t pt-space-14 text-small"
    >
      <div className="flex flex-wrap items-start gap-x-space-16 gap-y-space-8">
        <div className="flex min-w-0 flex-1 basis-aside flex-col gap-space-2">
          <h3 className="font-semibold">{text("chat.capacity.title")}</h3>
          <p className="text-pretty text-secondary">{text("chat.capacity.stopNotice")}</p>
        </div>
        <Button
          variant="secondary"
          size="sm"
          track="chat.capacity.refresh"
          disabled={isBusy}
          onClick={() => void refresh()}
        >
          {text("chat.capacity.refresh")}
        </Button>
      </div>
      {work === "loading" && <LoadingLine role="status">{text("chat.capacity.loading")}</LoadingLine>}
      {work === null && sessions?.length === 0 && (
        <p role="status" className="text-secondary">
          {text("chat.capacity.empty")}
        </p>
      )}
      {sessions !== null && sessions.length > 0 && (
        <ul className="flex flex-col divide-y divide-subtle">
          {sessions.map((session) => (
            <OpenSession
              key={session.session_id}
              session={session}
              disabled={isBusy}
              busy={stopping === session.session_id}
              onStop={() => void stop(session.session_id)}
            />
          ))}
        </ul>
      )}
    </section>
  );
}

interface OpenSessionProps {
  readonly session: SessionListEntry;
  /**
   * Holds for all rows while anything is loading or stopping; `busy` marks only the row whose
   * session is being stopped.
   */
  readonly disabled: boolean;
  readonly busy: boolean;
  readonly onStop: () => void;
}

function OpenSession({ session, disabled, busy, onStop }: OpenSessionProps) {
  const { text } = useI18n();
  const { session_id, first_prompt, harness, cwd, state } = session;
  // A session may have no chat in the records. Then there is no coworker to name, and the title
  // comes from the first prompt.
  const chat = findChat(session_id)?.value;
  const coworker = useCoworkers().find(({ id }) => id === chat?.coworker_id)?.value.name;
  // Uses || so that empty texts are passed over too: with the title "" and the prompt "  Plan  "
  // the row says "Plan".
  const title = chat?.title || first_prompt?.trim() || text("newChat.title");
  const isStalled = state === "stalled";
  return (
    <li className="flex flex-wrap items-center gap-x-space-12 gap-y-space-6 py-space-8">
      <div className="flex min-w-0 flex-1 basis-aside flex-col gap-space-2">
        <p className="truncate font-semibold">{coworker === undefined ? title : `${coworker} · ${title}`}</p>
        <p className="truncate text-secondary" title={cwd}>
          {aiAppName(harness)} · {folderLabel(cwd)}
        </p>
      </div>
      <StatusBadge
        label={text(isStalled ? "status.notResponding" : "status.working")}
        tone={isStalled ? "stalled" : "working"}
      />
      <Button
        variant="secondary"
        size="sm"
        track="chat.capacity.stop"
        disabled={disabled}
        busy={busy}
        onClick={onStop}
      >
        {text("chat.capacity.stop")}
      </Button>
    </li>
  );
}

import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useMemo } from "react";
import { useStore } from "../../hooks/use-store";
import { getHarnesses, subscribeHarnesses } from "../../stores/harnesses";
import { createKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";
import { changeRecord } from "../../stores/record-write";
import { getSettings, useSettings } from "../../stores/records";
import { clearFailures } from "../../stores/send-queue";
import { getAllSessionEvents, getSessionEvents, onNewSessionEvents } from "../../stores/session-events";
import { getSessionStatus, onSessionsGone, useStatusesOf } from "../../stores/sessions";
import { detectRecentLoginRequired } from "./login-detection";

// An AI app that lost its sign-in may still say that it has one: what its sessions say counts more.

/** By session: when its AI app lately missed its sign-in. */
const missedSignIns = createKeyedStore<number>();

const noteMissedSignIns = (sessionIds: Iterable<string>) =>
  missedSignIns.setAll(
    [...sessionIds].map((id) => [id, detectRecentLoginRequired(getSessionEvents(id))?.at] as const),
  );

/** A turn is judged when it ends, and not with each word of it. */
const isTelling = ({ type }: SessionEvent) =>
  type === "done" || type === "error" || type === "login_required";

onAppDataReset(missedSignIns.clear);
onSessionsGone((ids) => missedSignIns.setAll(ids.map((id) => [id, undefined] as const)));
onNewSessionEvents((added) => {
  const changed = [...added].filter(
    ([id, events]) => missedSignIns.get(id) !== undefined || events.some(isTelling),
  );
  noteMissedSignIns(changed.map(([id]) => id));
});
// This code may be loaded later than the first events.
noteMissedSignIns(getAllSessionEvents().keys());

export const missedSignInOf = missedSignIns.get;

type EngineOfSession = Pick<SessionStatus, "session_id" | "harness">;

/** The AI apps that missed a sign-in which has not been made since. */
export function enginesNeedingLogin(
  missed: ReadonlyMap<string, number>,
  sessions: readonly (EngineOfSession | undefined)[],
  signedInAt: Readonly<Record<string, number>>,
): ReadonlySet<string> {
  const known = sessions.filter((session) => session !== undefined);
  return new Set(
    known
      .filter(({ session_id, harness }) => (missed.get(session_id) ?? 0) > (signedInAt[harness] ?? 0))
      .map(({ harness }) => harness),
  );
}

let before = getHarnesses();
/** An app that lacked its sign-in and has it now got it elsewhere, such as in a terminal. */
subscribeHarnesses(() => {
  const harnesses = getHarnesses();
  const wasSignedOut = (id: string) => before.find((harness) => harness.id === id)?.logged_in === false;
  const regained = harnesses.filter(({ id, logged_in }) => logged_in === true && wasSignedOut(id));
  before = harnesses;
  if (regained.length === 0) return;
  const missed = missedSignIns.getSnapshot();
  const needed = enginesNeedingLogin(
    missed,
    [...missed.keys()].map(getSessionStatus),
    getSettings().signed_in_at,
  );
  for (const { id } of regained) if (needed.has(id)) void saveEngineSignInTime(id);
});

export function useEnginesNeedingLogin(): ReadonlySet<string> {
  const missed = useStore(missedSignIns);
  const sessions = useStatusesOf(useMemo(() => [...missed.keys()], [missed]));
  const { signed_in_at } = useSettings();
  return useMemo(() => enginesNeedingLogin(missed, sessions, signed_in_at), [missed, sessions, signed_in_at]);
}

/** Remembers a sign-in, so that what failed before it is not shown any more. */
export async function saveEngineSignInTime(engineId: string): Promise<void> {
  const time = Date.now();
  await changeRecord("settings", LOCAL_RECORD_ID, (settings) => ({
    ...settings,
    signed_in_at: { ...settings.signed_in_at, [engineId]: time },
  }));
  clearFailures("login_required");
}

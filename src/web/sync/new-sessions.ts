import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { addToSessionList, findSession, getSessionStatus, listedWithStatus } from "../stores/sessions";
import { listRuntimeSessions } from "./session-readers";

/** Many more than begin while the list is on its way. */
const NEWEST = 20;

interface NewSessionsOptions {
  readonly tools: () => RuntimeCaller | null;
  /** Reads everything anew, for a session that is not among the newest. */
  readonly load: () => void;
}

/** Lists the sessions that the Runtime tells of and that have begun since the page listed them. */
export function createNewSessions({ tools, load }: NewSessionsOptions) {
  const unlisted = new Set<string>();
  let isListing = false;

  async function list(): Promise<void> {
    while (unlisted.size > 0) {
      const caller = tools();
      const wanted = [...unlisted];
      unlisted.clear();
      const page = caller && (await listRuntimeSessions(caller, { limit: NEWEST }));
      // Whoever reads through other tools by now reads everything.
      if (caller !== tools()) return;
      if (page?.ok)
        addToSessionList(
          page.data.sessions.map((entry) => {
            const status = getSessionStatus(entry.session_id);
            return status ? listedWithStatus(entry, status) : entry;
          }),
        );
      if (wanted.some((id) => !findSession(id))) load();
    }
  }

  return async (sessionId: string): Promise<void> => {
    unlisted.add(sessionId);
    if (isListing) return;
    isListing = true;
    try {
      await list();
    } finally {
      isListing = false;
    }
  };
}

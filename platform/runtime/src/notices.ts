import type { Notice, Notices } from "./context";

export function createNotices(onError: (error: unknown) => void): Notices {
  const listeners = new Set<(notice: Notice) => void>();
  return {
    publish(notice) {
      for (const listener of [...listeners]) {
        try {
          listener(notice);
        } catch (error) {
          onError(error);
        }
      }
    },
    subscribe(listener) {
      // A listener of its own for every call, so that one function can be subscribed twice.
      const own = (notice: Notice) => listener(notice);
      listeners.add(own);
      return () => listeners.delete(own);
    },
  };
}

/** Hears of each change in how one session stands, until the returned function is called. */
export const onSessionNotice = (notices: Notices, session: string, listener: () => void): (() => void) =>
  notices.subscribe((notice) => {
    if (notice.type === "session" && notice.status.session_id === session) listener();
  });

import type { Table } from "@mivo/shared/records/tables";
import { unreadableStore } from "../stores/records";
import { pushToast } from "../ui/toasts";

/** What a person would miss. */
const MISSED: readonly Table[] = [
  "chats",
  "coworkers",
  "projects",
  "threads",
  "trained_tasks",
  "hard_limits",
];

/** Says that something is left out: what a newer version has saved stays as it is, unseen. */
export function tellOfUnreadable(): void {
  let wasTold = false;
  unreadableStore.subscribe(() => {
    const unreadable = unreadableStore.getSnapshot();
    const isMissed = MISSED.some((table) => unreadable.has(table));
    if (isMissed && !wasTold)
      pushToast({
        // It stays until the person has read it.
        tone: "error",
        title: { key: "records.unreadable.title" },
        detail: { key: "records.unreadable.detail" },
      });
    wasTold = isMissed;
  });
}

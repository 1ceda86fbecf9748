import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useMemo } from "react";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { navigate } from "../router/router";
import type { ActivityRecords, ActivityState } from "./model";

// Sample data by which the screen can be looked at without a Runtime.

export interface ActivityPreview {
  /** What the screen shows at first. */
  readonly state: ActivityState;
  readonly records: ActivityRecords;
}

const AT = 1_730_000_000_000;
const RUN_DATE = new Date(2026, 8, 1);
const sampleId = (place: number) => `ses_01930000-0000-7000-8000-00000000000${place}`;
const RUN_ID = sampleId(3);

function archivedChats(): ActivityPreview {
  const chats = [
    { title: "Plan the summer release", projectId: "preview-website", coworkerId: "preview-ada" },
    { title: "Check the release notes", projectId: "preview-website", coworkerId: "preview-ada" },
    { title: "Weekly status report", projectId: "preview-website", coworkerId: "preview-ada" },
    { title: "Sort the holiday photos", projectId: "preview-photos", coworkerId: "preview-leo" },
  ].map((chat, index) => ({ ...chat, id: sampleId(index + 1), archived: true }));
  return {
    state: "archived",
    records: {
      chats,
      sessions: chats.map(({ id }, index) => ({
        id,
        parentId: index === 1 ? sampleId(1) : null,
        state: "done",
        pending: false,
        createdAt: AT,
        endedAt: AT,
        lastEventAt: null,
      })),
      projects: [
        { id: "preview-website", name: "Website" },
        { id: "preview-photos", name: "Photos" },
      ],
      coworkers: [
        { id: "preview-ada", name: "Ada" },
        { id: "preview-leo", name: "Leo" },
      ],
      scheduledIds: new Set([RUN_ID]),
      gone: [],
      waiting: new Set(),
    },
  };
}

/** Made anew each time one is shown. */
const ACTIVITY_PREVIEWS: Readonly<Record<string, () => ActivityPreview>> = { archived: archivedChats };

const previewStore = createExternalStore<ActivityPreview | null>(null);

/** Shows a preview by its name; false where none has that name. */
export function applyActivityPreview(name: string): boolean {
  if (!Object.hasOwn(ACTIVITY_PREVIEWS, name)) return false;
  previewStore.set(ACTIVITY_PREVIEWS[name]?.() ?? null);
  navigate("#/activity");
  return true;
}

export const clearActivityPreview = (): void => previewStore.set(null);

/** Null while the person sees their own data. A run is titled as runs are in the person's language. */
export function useActivityPreview(): ActivityPreview | null {
  const preview = useStore(previewStore);
  const { text, formatDate } = useI18n();
  return useMemo(() => {
    if (!preview) return null;
    const { records } = preview;
    const chats = records.chats.map((chat) =>
      chat.id === RUN_ID
        ? { ...chat, title: text("skills.run.threadTitle", { task: chat.title, date: formatDate(RUN_DATE) }) }
        : chat,
    );
    return { ...preview, records: { ...records, chats } };
  }, [preview, text, formatDate]);
}

declare global {
  interface Window {
    /** For whoever looks at the application's design. */
    applyActivityPreview?: typeof applyActivityPreview;
    clearActivityPreview?: typeof clearActivityPreview;
  }
}

export const installActivityPreview = (target: Window): void =>
  void Object.assign(target, { applyActivityPreview, clearActivityPreview });

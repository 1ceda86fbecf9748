import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import type { VoiceFailure } from "@mivo/shared/report/activity";
import type { FeedbackRequest } from "@mivo/shared/report/telemetry";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useEffectEvent } from "react";
import { useStableCallback } from "../hooks/stable-callback";
import { useStore } from "../hooks/use-store";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { DownloadStatus } from "./download-progress";

export interface ToastText {
  readonly key: MessageKey;
  readonly values?: MessageArguments;
}

/** What a problem report starts with when it comes from a notice. */
export interface ReportStart {
  readonly title: string;
  readonly code: string;
  readonly key: MessageKey;
  /** What the trail says of a call or a dictation that failed. */
  readonly activity?: VoiceFailure;
  readonly sessionFailure?: Pick<FeedbackRequest, "session_failure_reason" | "runtime_code">;
}

/** true, or what the notice cannot tell of itself; one with a key of its own is used as it stands. */
type ToastReport = true | Omit<ReportStart, "title" | "key"> | ReportStart;

export interface ToastContent {
  readonly tone: "success" | "error" | "info";
  readonly title: ToastText;
  readonly detail?: ToastText;
  /**
   * What was tried and with which record, such as `rename:<id>`. A later toast of the same key takes this one's place,
   * and it goes with the record.
   */
  readonly key?: string;
  /** Id of the view that shows the toast; without it the window does. */
  readonly scope?: string;
  readonly action?: {
    readonly label: MessageKey;
    readonly values?: MessageArguments;
    readonly onClick: () => void;
  };
  /** Offers to report an error. */
  readonly report?: ToastReport;
  /** Offers it even where reporting is off otherwise. */
  readonly reportAlways?: boolean;
  /** Its buttons stay usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  /** null while nobody knows how much there is to do. */
  readonly progress?: DownloadStatus | null;
}

export interface Toast extends ToastContent {
  readonly id: number;
}

const MAX_GLOBAL_TOASTS = 3;

export const toastStore = createExternalStore<readonly Toast[]>([]);
const liftStore = createExternalStore(0);
let lastId = 0;

const valuesText = (values: MessageArguments = {}) => JSON.stringify(values);

function toastsEqual(a: ToastContent, b: ToastContent): boolean {
  if (a.scope !== b.scope) return false;
  if (a.key !== undefined || b.key !== undefined) return a.key === b.key;
  return (
    a.tone === b.tone &&
    a.title.key === b.title.key &&
    valuesText(a.title.values) === valuesText(b.title.values)
  );
}

/** Shows a toast, in place of an equal one, and gives its id. */
export function pushToast(content: ToastContent): number {
  lastId += 1;
  const toast = { ...content, id: lastId };
  const others = toastStore.getSnapshot().filter((other) => !toastsEqual(other, content));
  if (content.scope !== undefined) toastStore.set([...others, toast]);
  else {
    const inWindow = others.filter(({ scope }) => scope === undefined);
    const inViews = others.filter(({ scope }) => scope !== undefined);
    toastStore.set([...inViews, ...inWindow.slice(1 - MAX_GLOBAL_TOASTS), toast]);
  }
  return toast.id;
}

/** Changes a toast where it stands, such as one that shows progress. */
export function replaceToast(id: number, content: ToastContent): void {
  const toasts = toastStore.getSnapshot();
  if (!toasts.some((toast) => toast.id === id)) return;
  toastStore.set(toasts.map((toast) => (toast.id === id ? { ...content, id } : toast)));
}

function dismissWhere(isGone: (toast: Toast) => boolean) {
  const toasts = toastStore.getSnapshot();
  const left = toasts.filter((toast) => !isGone(toast));
  if (left.length < toasts.length) toastStore.set(left);
}

export const dismissToast = (id: number): void => dismissWhere((toast) => toast.id === id);

/** Without values every toast of the title goes, whatever its values are. */
export function dismissToastsByTitle(key: MessageKey, values?: MessageArguments): void {
  dismissWhere(
    ({ title }) =>
      title.key === key && (values === undefined || valuesText(title.values) === valuesText(values)),
  );
}

export const dismissToastsByKey = (key: string): void => dismissWhere((toast) => toast.key === key);

/** A record is gone, and with it all that could be tried again. */
export const dismissToastsAbout = (id: string): void =>
  dismissWhere(({ key }) => key?.endsWith(`:${id}`) === true);

export const clearToasts = (): void => toastStore.set([]);

interface ErrorToastOptions
  extends Pick<ToastContent, "key" | "scope" | "detail" | "reportAlways" | "availableReadOnly"> {
  readonly retry?: () => void;
  readonly report?: ToastReport | false;
}

export function showErrorToast(
  title: ToastText,
  { retry, report = true, ...options }: ErrorToastOptions = {},
): number {
  return pushToast({
    ...options,
    tone: "error",
    title,
    ...(report && { report }),
    ...(retry && { action: { label: "common.tryAgain", onClick: retry } }),
  });
}

/** Shows the error of an attempt that failed, and takes it away once one succeeds, by whichever button. */
export function toggleErrorToast(ok: boolean, title: ToastText, options: ErrorToastOptions = {}): void {
  if (!ok) showErrorToast(title, options);
  else if (options.key !== undefined) dismissToastsByKey(options.key);
  else dismissToastsByTitle(title.key);
}

/** Shows the error for as long as `failure` is something and the view is there; another failure is shown anew. */
export function useErrorToast(
  failure: unknown,
  title: ToastText | undefined,
  { retry, ...options }: ErrorToastOptions = {},
): void {
  const again = useStableCallback(() => retry?.());
  const show = useEffectEvent(
    () => title && showErrorToast(title, { ...options, ...(retry && { retry: again }) }),
  );
  useEffect(() => {
    const toast = failure ? show() : undefined;
    return toast === undefined ? undefined : () => dismissToast(toast);
  }, [failure]);
}

/** Keeps the window's toasts above what stands at its foot, until the returned function is called. */
export function liftToasts(): () => void {
  let held = true;
  liftStore.set(liftStore.getSnapshot() + 1);
  return () => {
    if (!held) return;
    held = false;
    liftStore.set(liftStore.getSnapshot() - 1);
  };
}

export const useToasts = (): readonly Toast[] => useStore(toastStore);
export const useToastsLifted = (): boolean => useStore(liftStore) > 0;
